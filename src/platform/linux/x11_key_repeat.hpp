#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/linux/x11_keyboard.hpp"

namespace zelto::platform {

/// Presses keys and repeats the last of them while it is down, just as the server does for a person, but only as long
/// as this process lives.
class X11KeyRepeat {
public:
  bool press(std::shared_ptr<const X11Keyboard> keyboard, xcb_keycode_t key);

  /// To be called before the key is released.
  void stop(xcb_keycode_t key);

private:
  struct Repeated {
    std::shared_ptr<const X11Keyboard> keyboard;
    xcb_keycode_t key;
    Instant next;
  };

  void repeat(const std::stop_token& stop);

  std::mutex mutex_;
  std::condition_variable_any changed_;
  std::optional<Repeated> repeated_;
  std::jthread thread_;  // from the first key on that is repeated
};

}  // namespace zelto::platform
