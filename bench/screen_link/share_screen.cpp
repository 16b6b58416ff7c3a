/*
 * Shares an X display with one viewer over a bare transport, without an engine. It takes the
 * viewer's offer over the introduction socket, starts the capture and the video, answers, and
 * waits for the keys and the control channel. From then on carry_video and listen run side by side
 * on one HostVideo, the second steering the first with what the viewer reports. The first of them
 * to end decides the outcome.
 */
#include "async/blocking.hpp"
#include "async/task.hpp"
#include "base/error.hpp"
#include "media/display_selection.hpp"
#include "peer/transport/ready_transport.hpp"
#include "peer/video/host_video.hpp"
#include "platform/linux/x11_seat.hpp"
#include "screen_link/introduction.hpp"
#include "screen_link/relay.hpp"
#include "screen_link/roles.hpp"
#include "wire/control_words.hpp"

namespace zelto::screen_link {
namespace {

// Holds the pointer by value, so the video lives for as long as its run does.
async::Awaitable<> carry_video(std::shared_ptr<peer::HostVideo> video) {
  co_await video->run();
}

/// Takes what the viewer says about its video.
async::Awaitable<> listen(std::shared_ptr<peer::ControlLink> control, std::shared_ptr<peer::HostVideo> video) {
  // Has no end of its own but an exception, from receive for example. Records of other kinds are
  // dropped.
  while (true) {
    const SecretBytes record = co_await control->receive();
    if (const auto report = wire::parse_video_report_record(record)) {
      video->on_report(*report);
    } else if (as_text(record) == wire::keyframe_request) {
      video->on_keyframe_request();
    }
  }
}

}  // namespace

async::Awaitable<> share_screen(std::string display, std::string relay) {
  Introduction introduction(introduction_socket, wire::Role::host);
  co_await introduction.introduce();
  const std::string offer = co_await introduction.receive();

  // Finding the display and setting up the capture may block, so they are kept off the executor.
  const auto capture = co_await async::blocking([display] {
    return std::make_shared<media::CaptureWorker>(
        media::resolve_display_selection_for_host(platform::x11_seat(display), ""));
  });
  const auto video = std::make_shared<peer::HostVideo>(capture->slot(), peer::VideoSize{1920, 1080}, !relay.empty());
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  // Starts before there is a track; the track and the control link are handed in below, as they
  // become ready.
  auto carrying = async::spawn(executor, carry_video(video));

  peer::PeerTransport transport = co_await peer::create_session_transport(relay_servers(relay), !relay.empty());
  rtc::PeerConnection& connection = *transport.peer_connection;
  const auto track = std::make_shared<peer::VideoTrack>(transport.peer_connection, peer::VideoConfig{1920, 1080});
  require(connection.set_remote_description(require(rtc::read_description(offer), "Invalid remote offer")).has_value(),
          "Remote offer was rejected");
  // The answer is sent once, after the local candidates are in, because nothing here sends later
  // ones.
  introduction.send(co_await peer::wait_for_local_candidates(transport, connection.create_answer().value()));

  wire::SessionRecordKeys keys = co_await introduction.authenticate(transport);
  // The track is given to the video only after authenticate has returned, so no picture goes out
  // on it before that.
  video->set_track(track, introduction.consent());
  auto channel = co_await transport.incoming_channels.receive();
  require(channel && peer::is_control_channel(channel->settings()),
          "The peer did not provide the expected ordered reliable control channel");
  const auto control = std::make_shared<peer::ControlLink>(std::move(*channel), std::move(keys.control));
  video->set_control(control);
  auto listening = async::spawn(executor, listen(control, video));
  auto end = co_await async::race(carrying, listening);
  // Throws the failure of whichever came to its end first.
  std::visit([](auto& outcome) { std::move(outcome).value(); }, end);
}

}  // namespace zelto::screen_link
