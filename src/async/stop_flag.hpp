#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <utility>
#include <variant>

#include "async/parker.hpp"

namespace zelto::async {

/// Tells everybody who holds a copy that something has to end. Once raised it stays so.
/// It is a source itself: `co_await race(commands, stop)`.
class StopFlag {
public:
  using value_type = std::monostate;

  void raise() const {
    state_->raised.store(true);
    state_->watchers.wake_all();
  }
  bool is_raised() const { return state_->raised.load(); }

  /// False when this copy is the last one: what the flag was to end is over.
  bool has_other_holders() const { return state_.use_count() > 1; }

  /// True for copies of one flag.
  bool operator==(const StopFlag&) const = default;

  std::optional<std::monostate> try_take() const {
    return is_raised() ? std::optional(std::monostate{}) : std::nullopt;
  }
  WatchList* watchers() const { return &state_->watchers; }

private:
  struct State {
    std::atomic<bool> raised = false;
    WatchList watchers;
  };
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// The owner of what a stop flag ends: the flag is raised when the owner goes, however that happens.
class StopOwner {
public:
  StopOwner() = default;
  StopOwner(StopOwner&& other) noexcept : flag_(std::exchange(other.flag_, std::nullopt)) {}
  StopOwner& operator=(StopOwner&& other) noexcept {
    if (this != &other) {
      if (flag_) flag_->raise();
      flag_ = std::exchange(other.flag_, std::nullopt);
    }
    return *this;
  }
  ~StopOwner() {
    if (flag_) flag_->raise();
  }

  const StopFlag& flag() const { return *flag_; }

private:
  std::optional<StopFlag> flag_{std::in_place};
};

}  // namespace zelto::async
