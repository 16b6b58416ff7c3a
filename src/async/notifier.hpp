#pragma once

#include <atomic>
#include <optional>
#include <variant>

#include "async/race.hpp"

namespace zelto::async {

/// Says "look again" to one waiter. A call with nobody waiting keeps one wake-up for the next one.
/// It is a source itself: `co_await take(notifier)`.
class Notifier {
public:
  using value_type = std::monostate;

  void notify() {
    pending_.store(true);
    watchers_.wake_all();
  }

  std::optional<std::monostate> try_take() {
    if (!pending_.exchange(false)) return std::nullopt;
    return std::monostate{};
  }
  WatchList* watchers() { return &watchers_; }

private:
  std::atomic<bool> pending_ = false;
  WatchList watchers_;
};

}  // namespace zelto::async
