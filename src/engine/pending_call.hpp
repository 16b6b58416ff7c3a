#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "engine/binding_result.hpp"

namespace zelto::engine {

/// Tells an application's event loop that it is worth looking again.
struct WakeUp {
  void (*wake)(void* context) = nullptr;
  void* context = nullptr;
};

/// Where the result of a call arrives.
class Arrival {
public:
  /// False when there is no result yet; then `wake_up` is called as soon as there is one.
  bool poll(WakeUp wake_up);

  /// The first result counts.
  void arrive(BindingResult result);

  BindingResult take();

  /// From its return on nobody is woken any more.
  void forget_wake_up();

private:
  std::mutex mutex_;
  std::condition_variable woken_;
  std::optional<BindingResult> result_;
  WakeUp wake_up_;
  bool is_waking_ = false;
};

/// What a task holds that works for a call. When it ends without a result, so does the call, with a sentence.
class Delivery {
public:
  Delivery(std::shared_ptr<Arrival> arrival, const char* sentence_when_stopped)
      : arrival_(std::move(arrival)), sentence_when_stopped_(sentence_when_stopped) {}
  Delivery(Delivery&&) noexcept = default;
  ~Delivery() {
    if (arrival_) arrival_->arrive(failed(sentence_when_stopped_));
  }

  void arrive(BindingResult result) { arrival_->arrive(std::move(result)); }

private:
  std::shared_ptr<Arrival> arrival_;
  const char* sentence_when_stopped_;
};

/// A call that an application awaits. It begins when somebody looks at it for the first time.
class PendingCall {
public:
  using Begin = std::function<void(std::shared_ptr<Arrival>)>;

  /// What `begin` throws is the result.
  explicit PendingCall(Begin begin) : begin_(std::move(begin)) {}
  ~PendingCall() { arrival_->forget_wake_up(); }
  PendingCall(const PendingCall&) = delete;
  PendingCall& operator=(const PendingCall&) = delete;

  bool poll(WakeUp wake_up);
  BindingResult complete() { return arrival_->take(); }
  void cancel();

private:
  Begin take_begin();

  std::mutex mutex_;
  Begin begin_;
  const std::shared_ptr<Arrival> arrival_ = std::make_shared<Arrival>();
};

}  // namespace zelto::engine
