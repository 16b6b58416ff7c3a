#pragma once

#include <atomic>
#include <thread>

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

private:
  void run(const std::stop_token& stop);

  platform::VirtualServer server_{{1920, 1080}};
  platform::WatcherWindow window_{server_.display()};
  std::atomic<Motion> motion_ = Motion::none;
  std::jthread painter_;
};

}  // namespace zelto::screen_link
