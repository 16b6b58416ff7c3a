#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <thread>

#include "media/bgra_frame.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace zelto::screen_link {

/// A virtual screen of 1920 by 1080 with a page of text in its middle, and the time in a corner.
class MovingScreen {
public:
  enum class Motion {
    none,
    time,  // a few times a second
    text,  // scrolls, 60 steps a second, each with the time
  };

  MovingScreen();

  const std::string& display() const { return server_.display(); }
  void move(Motion motion) { motion_ = motion; }

  /// Writes below the page what has been typed there so far.
  void show_typed_text();

  /// The screen as it was when this time came to it. Only while nothing moves.
  media::SharedFrame look_back(Instant drawn_at);

private:
  void run(const std::stop_token& stop);
  void show_text(std::uint32_t top);

  platform::VirtualServer server_{{1920, 1080}};
  platform::WatcherWindow window_{server_.display()};
  std::atomic<Motion> motion_ = Motion::none;
  std::mutex mutex_;
  std::map<Instant, std::uint32_t> shown_;  // which row of the page was on top
  std::jthread painter_;
};

}  // namespace zelto::screen_link
