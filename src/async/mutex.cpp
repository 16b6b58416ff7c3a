/*
 * Keeps waiters in line by ticket: a turn draws one when it is made, and gets the lock once that
 * ticket is in front and the lock is free. Leaving wakes all waiters, of whom only the front one
 * succeeds.
 */
#include "async/mutex.hpp"

#include <algorithm>

namespace zelto::async {

/// One waiter's place in the line, and a source of the lock.
class AsyncMutex::Turn {
public:
  using value_type = Lock;

  explicit Turn(AsyncMutex& mutex) : mutex_(mutex) {
    const std::lock_guard guard(mutex_.mutex_);
    ticket_ = mutex_.next_ticket_++;
    mutex_.line_.push_back(ticket_);
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  ~Turn() {
    {
      const std::lock_guard guard(mutex_.mutex_);
      const auto place = std::find(mutex_.line_.begin(), mutex_.line_.end(), ticket_);
      // A turn that got the lock has left the line already.
      if (place == mutex_.line_.end()) return;
      mutex_.line_.erase(place);
    }
    // With 4 and 5 in line and the lock free, 5 can go only after 4 gave up, so it must look
    // again.
    mutex_.watchers_.wake_all();
  }

  std::optional<Lock> try_take() {
    const std::lock_guard guard(mutex_.mutex_);
    if (mutex_.taken_ || mutex_.line_.front() != ticket_) return std::nullopt;
    mutex_.line_.pop_front();
    mutex_.taken_ = true;
    return Lock(&mutex_);
  }
  WatchList* watchers() { return &mutex_.watchers_; }

private:
  AsyncMutex& mutex_;
  std::uint64_t ticket_;
};

Awaitable<AsyncMutex::Lock> AsyncMutex::lock() {
  // Lives in the coroutine's frame, so an aborted wait gives up its place.
  Turn turn(*this);
  co_return co_await take(turn);
}

std::optional<AsyncMutex::Lock> AsyncMutex::try_lock() {
  const std::lock_guard guard(mutex_);
  if (taken_ || !line_.empty()) return std::nullopt;
  taken_ = true;
  return Lock(this);
}

void AsyncMutex::leave() {
  {
    const std::lock_guard guard(mutex_);
    taken_ = false;
  }
  watchers_.wake_all();
}

}  // namespace zelto::async
