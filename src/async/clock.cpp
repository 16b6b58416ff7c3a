#include "async/clock.hpp"

#include <mutex>
#include <set>

namespace zelto::async {

struct Clock::State {
  mutable std::mutex mutex;
  Duration skipped{};
  std::multiset<Instant> alarms;
  WatchList watchers;

  Duration ahead() const {
    const std::lock_guard lock(mutex);
    return skipped;
  }
};

Clock::Clock() : state_(std::make_shared<State>()) {}

Instant Clock::now() const {
  return SteadyClock::now() + state_->ahead();
}

std::uint64_t Clock::unix_now() const {
  const auto ahead = std::chrono::floor<std::chrono::seconds>(state_->ahead());
  return unix_seconds() + static_cast<std::uint64_t>(ahead.count());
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
  std::optional<Instant> next;
  {
    const std::lock_guard lock(state_->mutex);
    if (!state_->alarms.empty()) next = *state_->alarms.begin();
  }
  if (!next) return std::nullopt;
  const Duration distance = std::max(*next - now(), Duration::zero());
  skip(distance);
  return distance;
}

Clock::Alarm::Alarm(std::shared_ptr<State> state, Instant when) : state_(std::move(state)), when_(when) {
  const std::lock_guard lock(state_->mutex);
  state_->alarms.insert(when_);
}

Clock::Alarm::~Alarm() {
  const std::lock_guard lock(state_->mutex);
  state_->alarms.erase(state_->alarms.find(when_));
}

std::optional<std::monostate> Clock::Alarm::try_take() const {
  if (SteadyClock::now() < *deadline()) return std::nullopt;
  return std::monostate{};
}

WatchList* Clock::Alarm::watchers() const {
  return &state_->watchers;
}

std::optional<Instant> Clock::Alarm::deadline() const {
  return when_ - state_->ahead();
}

}  // namespace zelto::async
