#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <fstream>

#include "async/task.hpp"
#include "base/error.hpp"
#include "media/png.hpp"
#include "peer/transport/ready_transport.hpp"
#include "peer/video/viewer_video.hpp"
#include "screen_link/introduction.hpp"
#include "screen_link/relay.hpp"
#include "screen_link/roles.hpp"
#include "screen_link/time_mark.hpp"

namespace zelto::screen_link {
namespace {

constexpr std::chrono::seconds time_to_keep{10};

std::int64_t in_microseconds(Duration time) {
  return std::chrono::duration_cast<std::chrono::microseconds>(time).count();
}

void tell(const std::string& news) {
  fmt::print("{}\n", news);
  std::fflush(stdout);
}

void write(std::ofstream& file, BytesView bytes) {
  file.write(as_text(bytes).data(), static_cast<std::streamsize>(bytes.size()));
  require(file.good(), "The received pictures cannot be written");
}

/// Gives the video its way back to the host, and hears the host out.
async::Awaitable<> open_control(rtc::DataChannel channel, wire::RecordChannel records,
                                std::shared_ptr<peer::ViewerVideo> video) {
  co_await peer::until_open(channel);
  const auto control = std::make_shared<peer::ControlLink>(std::move(channel), std::move(records));
  video->set_control(control, peer::WantedReports::version2);
  while (true) co_await control->receive();
}

async::Awaitable<peer::ReceivedPicture> show_next(peer::ViewerVideo& video) {
  peer::ReceivedPicture picture = co_await video.next_picture();
  const Instant now = SteadyClock::now();
  const auto age = age_of_time_mark(picture.frame, now);
  tell(fmt::format("picture {} {}", in_microseconds(now.time_since_epoch()), age ? in_microseconds(*age) : -1));
  co_return picture;
}

async::Awaitable<> keep_pictures(peer::ViewerVideo& video, const std::string& folder) {
  std::ofstream units(folder + kept_units, std::ios::binary);
  std::ofstream last(folder + kept_picture, std::ios::binary);
  peer::ReceivedPicture picture = co_await show_next(video);
  const Instant end = SteadyClock::now() + time_to_keep;
  while (true) {
    write(units, picture.unit.annexb);
    if (SteadyClock::now() >= end) break;
    picture = co_await show_next(video);
  }
  write(last, media::png_of(picture.frame));
}

}  // namespace

async::Awaitable<> view_screen(std::string relay, std::string folder) {
  Introduction introduction(introduction_socket, wire::Role::controller);
  co_await introduction.introduce();
  tell(fmt::format("start {}", in_microseconds(SteadyClock::now().time_since_epoch())));
  auto [transport, channel, offer] = co_await peer::build_ready_transport(relay_servers(relay), !relay.empty());
  introduction.send(offer);
  const auto answer = require(rtc::read_description(co_await introduction.receive()), "Invalid remote answer");
  require(transport.peer_connection->set_remote_description(answer).has_value(), "Remote answer was rejected");

  wire::SessionRecordKeys keys = co_await introduction.authenticate(transport);
  tell(transport.peer_connection->selected_pair()->is_relayed ? "path relay" : "path direct");
  const auto video = std::make_shared<peer::ViewerVideo>(
      require(co_await transport.remote_tracks.receive(), "Remote video transport closed"));
  const auto listening = async::spawn(co_await boost::asio::this_coro::executor,
                                      open_control(std::move(channel), std::move(keys.control), video));
  if (!folder.empty()) {
    co_await keep_pictures(*video, folder);
    tell("kept");
  }
  while (true) co_await show_next(*video);
}

}  // namespace zelto::screen_link
