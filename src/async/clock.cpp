/*
 * Adds a skipped duration, shared by all copies of a clock, to the system's boot time. Each alarm
 * keeps its moment in the shared state while it lives, which is how a skip finds the nearest one.
 * A skip wakes the waiters, who then compare the time again.
 */
#include "async/clock.hpp"

#include <mutex>
#include <set>

namespace zelto::async {

struct Clock::State {
  mutable std::mutex mutex;
  Duration skipped{};
  std::multiset<BootInstant> alarms;
  WatchList watchers;

  Duration ahead() const {
    const std::lock_guard lock(mutex);
    return skipped;
  }
};

Clock::Clock() : state_(std::make_shared<State>()) {}

BootInstant Clock::now() const {
  return BootClock::now() + state_->ahead();
}

std::uint64_t Clock::unix_now() const {
  const auto ahead = std::chrono::floor<std::chrono::seconds>(state_->ahead());
  return service_seconds() + static_cast<std::uint64_t>(ahead.count());
}

Clock::Alarm Clock::after(Duration duration) const {
  return Alarm(state_, now() + duration);
}

void Clock::skip(Duration duration) const {
  {
    const std::lock_guard lock(state_->mutex);
    state_->skipped += duration;
  }
  state_->watchers.wake_all();
}

std::optional<Duration> Clock::skip_to_next_alarm() const {
  std::optional<BootInstant> next;
  {
    // Released before now() and skip(), which take the same mutex.
    const std::lock_guard lock(state_->mutex);
    if (!state_->alarms.empty()) next = *state_->alarms.begin();
  }
  if (!next) return std::nullopt;
  // An alarm may be past due but not yet gone; the clock must not go back then.
  const Duration distance = std::max(*next - now(), Duration::zero());
  skip(distance);
  return distance;
}

Clock::Alarm::Alarm(std::shared_ptr<State> state, BootInstant when) : state_(std::move(state)), when_(when) {
  const std::lock_guard lock(state_->mutex);
  state_->alarms.insert(when_);
}

Clock::Alarm::~Alarm() {
  const std::lock_guard lock(state_->mutex);
  // Erases one entry only, since other alarms may share the moment.
  state_->alarms.erase(state_->alarms.find(when_));
}

std::optional<std::monostate> Clock::Alarm::try_take() const {
  if (BootClock::now() + state_->ahead() < when_) return std::nullopt;
  return std::monostate{};
}

WatchList* Clock::Alarm::watchers() const {
  return &state_->watchers;
}

std::optional<Instant> Clock::Alarm::deadline() const {
  // Timers stand still while the computer sleeps, so nobody trusts one for long.
  constexpr Duration longest_sleep = std::chrono::seconds(1);
  // With an hour left this gives 1 s, with 300 ms left 300 ms; try_take() decides whether the wait
  // is over.
  const Duration rest = when_ - BootClock::now() - state_->ahead();
  return SteadyClock::now() + std::min(rest, longest_sleep);
}

}  // namespace zelto::async
