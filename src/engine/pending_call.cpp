/*
 * Carries the result of a call from whoever produces it to the event loop that polls for it. The
 * first poll takes the begin function and runs it; cancelling takes it too, so a call that has not
 * begun never does. The first result to arrive stands, and it is handed out once.
 */
#include "engine/pending_call.hpp"

#include "zelto_binding.h"

namespace zelto::engine {

bool Arrival::poll(WakeUp wake_up) {
  const std::lock_guard lock(mutex_);
  if (!result_) wake_up_ = wake_up;
  return result_.has_value();
}

void Arrival::arrive(BindingResult result) {
  std::unique_lock lock(mutex_);
  if (result_) return;
  result_ = std::move(result);
  const WakeUp wake_up = std::exchange(wake_up_, {});
  if (wake_up.wake == nullptr) return;
  is_waking_ = true;
  // The callback runs without the lock, so it may poll again. Meanwhile is_waking_ keeps
  // forget_wake_up() from returning while the context is still in use.
  lock.unlock();
  wake_up.wake(wake_up.context);
  lock.lock();
  is_waking_ = false;
  woken_.notify_all();
}

BindingResult Arrival::take() {
  const std::lock_guard lock(mutex_);
  if (!result_) return unexpected("The call is not over");
  return std::exchange(*result_, unexpected("The result was taken before"));
}

void Arrival::forget_wake_up() {
  std::unique_lock lock(mutex_);
  wake_up_ = {};
  woken_.wait(lock, [this] { return !is_waking_; });
}

bool PendingCall::poll(WakeUp wake_up) {
  if (const Begin begin = take_begin()) {
    try {
      begin(arrival_);
    } catch (...) {
      arrival_->arrive(result_of_exception());
    }
  }
  return arrival_->poll(wake_up);
}

void PendingCall::cancel() {
  take_begin();
  arrival_->arrive({ZELTO_CANCELLED, {}});
}

PendingCall::Begin PendingCall::take_begin() {
  const std::lock_guard lock(mutex_);
  return std::exchange(begin_, nullptr);
}

}  // namespace zelto::engine
