#pragma once

#include <atomic>
#include <functional>
#include <mutex>

namespace zelto::rtc {

/// Calls the reactor, once until it comes. Whoever rings may outlive it.
class Doorbell {
public:
  explicit Doorbell(std::function<void()> call) : call_(std::move(call)) {}
  void ring() {
    if (is_rung_.exchange(true)) return;
    const std::lock_guard lock(mutex_);
    if (call_) call_();
  }
  /// Said by the reactor before it looks.
  void answer() { is_rung_.store(false); }
  void remove() {
    const std::lock_guard lock(mutex_);
    call_ = nullptr;
  }

private:
  std::mutex mutex_;
  std::function<void()> call_;
  std::atomic<bool> is_rung_ = false;
};

}  // namespace zelto::rtc
