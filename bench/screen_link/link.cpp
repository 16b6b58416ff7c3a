/*
 * Starts a sharing and a viewing process joined by a socket pair, and turns the lines that the
 * viewer prints into pictures and notes. `next_line` cuts the output into lines, and
 * `next_picture` reads them until one reports a picture. Lines about the path, the start and
 * samples only update the state on the way, so that state is as fresh as the last call of
 * `next_picture`.
 */
#include "screen_link/link.hpp"

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <sstream>

#include "base/error.hpp"

namespace zelto::screen_link {

Link::Link(const Setting& setting) {
  const auto& [carrier, relay, samples, line] = setting;
  const bool is_session = carrier != Carrier::video;
  std::vector<std::string> view{is_session ? "view-session" : "view", relay, samples};
  if (is_session) view.emplace_back(carrier == Carrier::session ? "" : "prepared");
  int sockets[2];
  require(socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, sockets) == 0, "There is no socket to be had");
  host_.emplace(std::vector<std::string>{is_session ? "share-session" : "share", screen_.display(), relay}, sockets[0]);
  const auto start_viewer = [&] { viewer_.emplace(view, sockets[1]); };
  if (line != nullptr) {
    line->at_far_end(start_viewer);
  } else {
    start_viewer();
  }
  // Both processes have been started with their ends by now. If this one kept its copies open,
  // neither could notice that the other has gone.
  for (const int socket : sockets) close(socket);
}

std::optional<std::string> Link::next_line(Instant until) {
  while (true) {
    // One read can bring several lines, or part of one. Lines that are already here are given out
    // first, even when `until` has passed.
    if (const std::size_t end = unread_.find('\n'); end != std::string::npos) {
      std::string line = unread_.substr(0, end);
      unread_.erase(0, end + 1);
      return line;
    }
    // A time that has passed becomes 0, which still looks once for waiting output; a negative
    // timeout would make `poll` wait forever.
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(until - SteadyClock::now()).count();
    pollfd wanted{viewer_->output(), POLLIN, 0};
    if (poll(&wanted, 1, static_cast<int>(std::max<std::int64_t>(left, 0))) <= 0) return std::nullopt;
    std::array<char, 4096> bytes;
    const ssize_t size = read(viewer_->output(), bytes.data(), bytes.size());
    require(size > 0, "The process that shows the screen has ended");
    unread_.append(bytes.data(), static_cast<std::size_t>(size));
  }
}

std::optional<SeenPicture> Link::next_picture(Instant until) {
  while (const auto line = next_line(until)) {
    std::istringstream words(*line);
    std::string kind;
    words >> kind;
    if (kind == "path") {
      words >> path_;
      continue;
    }
    std::int64_t when = 0, delay = -1;
    words >> when >> delay;
    const Instant time{std::chrono::microseconds(when)};
    if (kind == "sample") {
      // In a sample line the second number is the moment of drawing, not a delay.
      Sample& sample = samples_.emplace_back(Sample{time, Instant(std::chrono::microseconds(delay))});
      words >> sample.width >> sample.height >> sample.file;
      continue;
    }
    if (kind == "start") {
      start_ = time;
      continue;
    }
    // A default `Instant` means that no picture has come yet, so later pictures leave the first
    // time alone.
    if (first_picture_ == Instant()) first_picture_ = time;
    return SeenPicture{time, delay < 0 ? std::nullopt : std::optional<Duration>(std::chrono::microseconds(delay))};
  }
  return std::nullopt;
}

}  // namespace zelto::screen_link
