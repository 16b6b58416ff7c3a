/*
 * Plays the viewer of a screen session and reports what arrives. It exchanges offer and answer
 * with the host over the introduction, authenticates, and only then takes the remote video track.
 * From there two coroutines share the video: one serves the control channel, the other takes the
 * pictures and hands them to the witness, until something throws.
 */
#include <chrono>
#include <optional>

#include "async/task.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "peer/transport/ready_transport.hpp"
#include "peer/video/viewer_video.hpp"
#include "screen_link/introduction.hpp"
#include "screen_link/relay.hpp"
#include "screen_link/roles.hpp"
#include "screen_link/witness.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;

/// Gives the video its way back to the host, and hears the host out.
async::Awaitable<> open_control(rtc::DataChannel channel, wire::RecordChannel records,
                                std::shared_ptr<peer::ViewerVideo> video) {
  // The link is only made once the channel is open, and the video gets it before the first message
  // is read.
  co_await peer::until_open(channel);
  const auto control = std::make_shared<peer::ControlLink>(std::move(channel), std::move(records));
  video->set_control(control, peer::WantedReports::version2);
  while (true) co_await control->receive();
}

async::Awaitable<> watch(peer::ViewerVideo& video, Witness witness) {
  constexpr Duration pause = 200ms;
  std::optional<peer::ReceivedPicture> last;
  while (true) {
    // Comes back empty after 200 ms without a picture, which counts as a pause.
    auto next = co_await async::within(pause, video.next_picture());
    const bool is_pause = !next;
    if (next) {
      Witness::sees(next->frame);
      last = std::move(next);
    }
    // In a pause this is the picture that came before it, as `last` outlives the round that
    // brought it.
    if (last && witness.wants_sample(is_pause)) witness.keeps(last->frame);
    // Without this a long pause would ask for another sample every 200 ms.
    if (is_pause) last.reset();
  }
}

}  // namespace

async::Awaitable<> view_screen(std::string relay, std::string samples) {
  Introduction introduction(introduction_socket, wire::Role::controller);
  co_await introduction.introduce();
  Witness::begins();
  auto [transport, channel, offer] = co_await peer::build_ready_transport(relay_servers(relay), !relay.empty());
  introduction.send(offer);
  const auto answer = require(rtc::read_description(co_await introduction.receive()), "Invalid remote answer");
  require(transport.peer_connection->set_remote_description(answer).has_value(), "Remote answer was rejected");

  wire::SessionRecordKeys keys = co_await introduction.authenticate(transport);
  Witness::finds_path(transport.peer_connection->selected_pair()->is_relayed);
  const auto video = std::make_shared<peer::ViewerVideo>(
      require(co_await transport.remote_tracks.receive(), "Remote video transport closed"));
  const auto listening = async::spawn(co_await boost::asio::this_coro::executor,
                                      open_control(std::move(channel), std::move(keys.control), video));
  co_await watch(*video, Witness(samples));
}

}  // namespace zelto::screen_link
