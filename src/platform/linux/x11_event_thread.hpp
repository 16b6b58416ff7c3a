#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string_view>
#include <thread>

#include "base/clock.hpp"
#include "platform/linux/descriptor.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// Serves the events of a connection that nobody else uses, until it is told to stop or the server is gone.
class X11EventThread {
public:
  struct Handlers {
    std::function<void(const xcb_generic_event_t&)> on_event;
    std::function<void()> on_pause;  // after all events that were there, and once a second without any
    std::function<void()> on_stop;   // last, while the server is still there
  };

  X11EventThread(std::shared_ptr<X11Connection> x, std::string_view name, Handlers handlers);

  /// Waits for the end.
  ~X11EventThread();
  X11EventThread(const X11EventThread&) = delete;
  X11EventThread& operator=(const X11EventThread&) = delete;

  bool runs() const { return runs_; }

private:
  void serve();

  const std::shared_ptr<X11Connection> x_;
  const Handlers handlers_;
  const Descriptor stop_;
  std::atomic<bool> runs_ = true;
  std::thread thread_;
};

}  // namespace zelto::platform
