#pragma once

#include <cstddef>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "async/race.hpp"

namespace zelto::async {

enum class Sent { yes, full, closed };

namespace detail {

template <class T>
struct QueueState {
  explicit QueueState(std::size_t capacity) : capacity(capacity) {}

  const std::size_t capacity;
  std::mutex mutex;
  std::deque<T> items;
  std::size_t senders = 1;
  bool receiver_closed = false;
  WatchList watchers_for_items;
  WatchList watchers_for_room;
};

/// Ready when the item could be put into the queue, or never will be.
template <class T>
struct QueueRoom {
  using value_type = Sent;
  QueueState<T>& state;
  T& item;

  std::optional<Sent> try_take() {
    {
      const std::lock_guard lock(state.mutex);
      if (state.receiver_closed) return Sent::closed;
      if (state.items.size() >= state.capacity) return std::nullopt;
      state.items.push_back(std::move(item));
    }
    state.watchers_for_items.wake_all();
    return Sent::yes;
  }
  WatchList* watchers() { return &state.watchers_for_room; }
};

}  // namespace detail

/// The sending end of a bounded queue. Copies are further senders; the queue closes with the last of them, and what
/// was queued before is still delivered.
template <class T>
class QueueSender {
public:
  QueueSender() = default;
  explicit QueueSender(std::shared_ptr<detail::QueueState<T>> state) : state_(std::move(state)) {}
  QueueSender(const QueueSender& other) : state_(other.state_) {
    if (!state_) return;
    const std::lock_guard lock(state_->mutex);
    ++state_->senders;
  }
  QueueSender(QueueSender&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  QueueSender& operator=(QueueSender other) noexcept {
    std::swap(state_, other.state_);
    return *this;
  }
  ~QueueSender() {
    if (!state_) return;
    bool last;
    {
      const std::lock_guard lock(state_->mutex);
      last = --state_->senders == 0;
    }
    if (last) state_->watchers_for_items.wake_all();
  }

  explicit operator bool() const { return state_ != nullptr; }

  /// Never waits. `item` is moved from only when the answer is `Sent::yes`.
  Sent try_send(T&& item) const { return detail::QueueRoom<T>{*state_, item}.try_take().value_or(Sent::full); }
  Sent try_send(const T& item) const { return try_send(T(item)); }

  /// Never waits: in a full queue the item gives way that `find` finds in it, if any. `item` is moved from only when
  /// the answer is `Sent::yes`.
  template <class Find>
  Sent send_over(T& item, Find find) const {
    std::optional<T> dropped;  // ends outside the lock
    {
      const std::lock_guard lock(state_->mutex);
      if (state_->receiver_closed) return Sent::closed;
      if (state_->items.size() >= state_->capacity) {
        const auto found = find(state_->items);
        if (found == state_->items.end()) return Sent::full;
        dropped.emplace(std::move(*found));
        state_->items.erase(found);
      }
      state_->items.push_back(std::move(item));
    }
    state_->watchers_for_items.wake_all();
    return Sent::yes;
  }

  /// Never waits: in a full queue the oldest item gives way. False when the receiver is gone.
  bool send_over_oldest(T item) const {
    return send_over(item, [](auto& items) { return items.begin(); }) != Sent::closed;
  }

  /// How many items fit now. As long as nobody else sends, there will not be fewer.
  std::size_t free_places() const {
    const std::lock_guard lock(state_->mutex);
    return state_->capacity - state_->items.size();
  }

  /// Waits for room. False when the receiver is gone.
  Awaitable<bool> send(T item) const {
    const auto state = state_;
    detail::QueueRoom<T> room{*state, item};
    co_return co_await take(room) == Sent::yes;
  }

  /// Waits for room until the limit has passed. `item` is moved from only when the answer is `Sent::yes`.
  Awaitable<Sent> send_within(Duration limit, T& item) const {
    const auto state = state_;
    detail::QueueRoom<T> room{*state, item};
    const auto ready = co_await race(room, after(limit));
    co_return ready.index() == 0 ? std::get<0>(ready) : Sent::full;
  }

  bool is_closed() const {
    const std::lock_guard lock(state_->mutex);
    return state_->receiver_closed;
  }

  /// A source that is ready once the receiver is gone.
  auto closed() const {
    struct Closed {
      using value_type = std::monostate;
      std::shared_ptr<detail::QueueState<T>> state;
      std::optional<std::monostate> try_take() {
        const std::lock_guard lock(state->mutex);
        return state->receiver_closed ? std::optional(std::monostate{}) : std::nullopt;
      }
      WatchList* watchers() { return &state->watchers_for_room; }
    };
    return Closed{state_};
  }

  /// A source that is ready while at least so many items fit, and once the receiver is gone.
  auto room_for(std::size_t items) const {
    struct Room {
      using value_type = std::monostate;
      std::shared_ptr<detail::QueueState<T>> state;
      std::size_t items;
      explicit operator bool() const { return state != nullptr; }
      std::optional<std::monostate> try_take() {
        const std::lock_guard lock(state->mutex);
        const bool fits = state->items.size() + items <= state->capacity;
        return fits || state->receiver_closed ? std::optional(std::monostate{}) : std::nullopt;
      }
      WatchList* watchers() { return &state->watchers_for_room; }
    };
    return Room{state_, items};
  }

private:
  std::shared_ptr<detail::QueueState<T>> state_;
};

/// The receiving end: a source of items, then of "nothing" once every sender is gone and the queue is empty. It can be
/// moved to another user, who goes on where the last one stopped.
template <class T>
class QueueReceiver {
public:
  using value_type = std::optional<T>;

  QueueReceiver() = default;
  explicit QueueReceiver(std::shared_ptr<detail::QueueState<T>> state) : state_(std::move(state)) {}
  QueueReceiver(QueueReceiver&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  QueueReceiver& operator=(QueueReceiver&& other) noexcept {
    if (this != &other) {
      close();
      state_ = std::exchange(other.state_, nullptr);
    }
    return *this;
  }
  ~QueueReceiver() { close(); }

  explicit operator bool() const { return state_ != nullptr; }

  std::optional<value_type> try_take() {
    std::optional<value_type> taken;
    {
      const std::lock_guard lock(state_->mutex);
      if (!state_->items.empty()) {
        taken.emplace(std::move(state_->items.front()));
        state_->items.pop_front();
      } else if (state_->senders == 0 || state_->receiver_closed) {
        taken.emplace(std::nullopt);
      }
    }
    if (taken && *taken) state_->watchers_for_room.wake_all();
    return taken;
  }
  WatchList* watchers() { return &state_->watchers_for_items; }

  /// The next item, or nothing when there will be none.
  Awaitable<std::optional<T>> receive() { return take(*this); }

  /// Refuses what comes from now on. What was queued before can still be received.
  void stop() {
    {
      const std::lock_guard lock(state_->mutex);
      state_->receiver_closed = true;
    }
    state_->watchers_for_room.wake_all();
    state_->watchers_for_items.wake_all();
  }

private:
  /// Gives up the queue with everything in it. The items end outside the lock: they may hold senders themselves.
  void close() {
    if (!state_) return;
    stop();
    std::deque<T> dropped;
    {
      const std::lock_guard lock(state_->mutex);
      dropped.swap(state_->items);
    }
    dropped.clear();
    state_.reset();
  }

  std::shared_ptr<detail::QueueState<T>> state_;
};

template <class T>
struct QueueEnds {
  QueueSender<T> sender;
  QueueReceiver<T> receiver;
};

/// Makes a bounded queue: `auto [sender, receiver] = make_queue<Command>(32);`
template <class T>
QueueEnds<T> make_queue(std::size_t capacity) {
  auto state = std::make_shared<detail::QueueState<T>>(capacity);
  return {QueueSender<T>(state), QueueReceiver<T>(state)};
}

}  // namespace zelto::async
