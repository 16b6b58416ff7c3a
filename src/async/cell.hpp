#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "async/race.hpp"

namespace zelto::async {

template <class T>
class CellReader;

/// The latest value of something, with a version, so that a reader misses no change (but may skip values between).
/// Copies share the value.
template <class T>
class Cell {
public:
  explicit Cell(T value = T{}) : state_(std::make_shared<State>(std::move(value))) {}

  T get() const {
    const std::lock_guard lock(state_->mutex);
    return state_->value;
  }

  void set(T value) {
    update([&](T& current) { std::swap(current, value); });
  }

  /// Changes the value in place; readers always see a change.
  template <class Change>
  void update(Change&& change) {
    {
      const std::lock_guard lock(state_->mutex);
      std::forward<Change>(change)(state_->value);
      ++state_->version;
    }
    state_->watchers.wake_all();
  }

  /// A reader to whom the present value is old news.
  CellReader<T> changes() const { return CellReader<T>(state_, version()); }

  /// A reader that gets the present value first.
  CellReader<T> values() const { return CellReader<T>(state_, version() - 1); }

private:
  friend class CellReader<T>;
  struct State {
    explicit State(T initial) : value(std::move(initial)) {}
    std::mutex mutex;
    T value;
    std::uint64_t version = 1;
    WatchList watchers;
  };

  std::uint64_t version() const {
    const std::lock_guard lock(state_->mutex);
    return state_->version;
  }

  std::shared_ptr<State> state_;
};

/// One reader's place in a cell's history: a source of values not seen yet.
template <class T>
class CellReader {
public:
  using value_type = T;

  std::optional<T> try_take() {
    const std::lock_guard lock(state_->mutex);
    if (state_->version == seen_) return std::nullopt;
    seen_ = state_->version;
    return state_->value;
  }
  WatchList* watchers() { return &state_->watchers; }

private:
  friend class Cell<T>;
  CellReader(std::shared_ptr<typename Cell<T>::State> state, std::uint64_t seen)
      : state_(std::move(state)), seen_(seen) {}

  std::shared_ptr<typename Cell<T>::State> state_;
  std::uint64_t seen_;
};

}  // namespace zelto::async
