#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>

#include "async/race.hpp"

namespace zelto::async {

/// How many items a slow receiver lost.
struct Missed {
  std::uint64_t count;
};

template <class T>
class BroadcastReceiver;

/// Gives every item to every receiver. A receiver that falls behind by more than the capacity loses the oldest items
/// and is told so. Copies share the receivers.
template <class T>
class Broadcast {
public:
  explicit Broadcast(std::size_t capacity) : state_(std::make_shared<State>(capacity)) {}

  void send(T item) const {
    {
      const std::lock_guard lock(state_->mutex);
      if (state_->items.size() == state_->capacity) {
        state_->items.pop_front();
        ++state_->first;
      }
      state_->items.push_back(std::move(item));
    }
    state_->watchers.wake_all();
  }

  /// A receiver of everything sent from now on.
  BroadcastReceiver<T> subscribe() const {
    const std::lock_guard lock(state_->mutex);
    return BroadcastReceiver<T>(state_, state_->first + state_->items.size());
  }

private:
  friend class BroadcastReceiver<T>;
  struct State {
    explicit State(std::size_t capacity) : capacity(capacity) {}
    const std::size_t capacity;
    std::mutex mutex;
    std::deque<T> items;
    std::uint64_t first = 0;  // the number of the oldest item kept
    WatchList watchers;
  };

  std::shared_ptr<State> state_;
};

template <class T>
class BroadcastReceiver {
public:
  using value_type = std::variant<T, Missed>;

  std::optional<value_type> try_take() {
    const std::lock_guard lock(state_->mutex);
    if (next_ < state_->first) {
      const Missed missed{state_->first - std::exchange(next_, state_->first)};
      return value_type(missed);
    }
    if (next_ == state_->first + state_->items.size()) return std::nullopt;
    return value_type(std::in_place_index<0>, state_->items[next_++ - state_->first]);
  }
  WatchList* watchers() { return &state_->watchers; }

private:
  friend class Broadcast<T>;
  BroadcastReceiver(std::shared_ptr<typename Broadcast<T>::State> state, std::uint64_t next)
      : state_(std::move(state)), next_(next) {}

  std::shared_ptr<typename Broadcast<T>::State> state_;
  std::uint64_t next_;
};

}  // namespace zelto::async
