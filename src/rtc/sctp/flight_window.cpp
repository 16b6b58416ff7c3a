#include "rtc/sctp/flight_window.hpp"

#include <algorithm>
#include <vector>

namespace zelto::rtc {
namespace {

using std::chrono::milliseconds;

constexpr std::uint32_t smallest = 10;
constexpr std::uint32_t largest = 4096;

/// Steps of growth: careful next to the limit, then bolder.
constexpr double first_growth = 1.0 / 16;
constexpr double most_growth = 1.0 / 4;

/// A transfer that fills the line listens from time to time.
constexpr Duration listening_pause = std::chrono::seconds(2);
/// One that finds the line free does so, too: what it heard before may have been somebody else's queue.
constexpr Duration longest_pause = std::chrono::seconds(10);

/// On the shortest paths answers are late because this computer or the other is busy, not because packets queue up.
std::uint32_t smallest_size(Duration path) {
  return path < std::chrono::microseconds(500) ? 128 : smallest;
}

/// The time that our own packets may stand in queues.
Duration most_delay(Duration path) {
  return std::min<Duration>(milliseconds(2) + path / 6, milliseconds(5));
}

template <class T>
void keep_latest(std::deque<T>& values, T latest, std::size_t count) {
  values.push_back(latest);
  if (values.size() > count) values.pop_front();
}

}  // namespace

void FlightWindow::on_round_trip(Instant now, const RoundTrip& round) {
  const bool says_something = round.in_flight >= smallest || phase_ == Phase::emptying || phase_ == Phase::listening;
  if (!says_something) return;
  keep_latest(rates_, round.rate, 8);
  if (paths_.empty()) listened_ = now;
  const bool must_listen = now - listened_ >= longest_pause;
  switch (phase_) {
    case Phase::starting:
      return must_listen ? empty(round) : start(round);
    case Phase::steady:
      return must_listen ? empty(round) : keep(now, round);
    case Phase::emptying:
      phase_ = Phase::listening;
      return;
    case Phase::listening:
      return listen(now, round);
  }
}

void FlightWindow::start(const RoundTrip& round) {
  const Duration quickest = paths_.empty() ? round.quickest : std::min(paths_.front(), round.quickest);
  paths_ = {quickest};
  const auto best_before = std::max_element(rates_.begin(), rates_.end() - 1);
  const bool has_paid = rates_.size() == 1 || round.rate > *best_before * 9 / 8;
  if (has_paid || round.quickest <= latest_in_time()) {
    size_ = std::clamp(2 * round.in_flight, size_, largest);
  } else {
    phase_ = Phase::steady;
    growth_ = first_growth;
  }
}

void FlightWindow::keep(Instant now, const RoundTrip& round) {
  const Duration in_time = latest_in_time();
  if (round.quickest <= in_time) {
    if (round.in_flight < size_) return;
    size_ = std::min(size_ + static_cast<std::uint32_t>(size_ * growth_) + 1, largest);
    growth_ = std::min(2 * growth_, most_growth);
    return;
  }
  // What the line carried lately, in the time that a packet may take, leaves nothing more than a short queue.
  const double rate = std::ranges::max(rates_);
  const double needed = rate * std::chrono::duration<double>(in_time).count();
  size_ = static_cast<std::uint32_t>(std::clamp<double>(needed, smallest_size(paths_.back()), largest));
  growth_ = first_growth;
  const bool has_lost_speed = rate < rate_heard_ / 4 * 3;  // then it was wrong to send less, or the line has changed
  if (now >= listen_next_ || has_lost_speed) empty(round);
}

void FlightWindow::empty(const RoundTrip& round) {
  phase_ = Phase::emptying;
  rate_heard_ = std::ranges::max(rates_);
  size_before_ = size_;
  time_before_ = round.quickest;
  const double filling = round.rate * std::chrono::duration<double>(std::ranges::min(paths_)).count();
  size_ = static_cast<std::uint32_t>(
      std::clamp<double>(filling * 3 / 4, smallest / 2, std::min(size_, round.in_flight) / 2));
}

void FlightWindow::listen(Instant now, const RoundTrip& round) {
  phase_ = Phase::steady;
  listened_ = now;
  size_ = size_before_;
  const bool is_late = round.quickest > latest_in_time();
  if (is_late && round.quickest < time_before_ / 4 * 3) {
    // Half as much in half the time: the queue was ours, and some of it still stands.
    listen_next_ = now + 8 * round.quickest;
    return;
  }
  listen_next_ = now + std::max<Duration>(listening_pause, 16 * round.quickest);
  if (time_before_ <= latest_in_time()) paths_.clear();  // nothing asked for this, so it may be another line by now
  keep_latest(paths_, round.quickest, 4);
  growth_ = is_late ? most_growth : first_growth;  // late: the line was taken for full too early
}

/// The longest that an answer may take before it tells of a queue.
Duration FlightWindow::latest_in_time() const {
  // Now and then this computer was only busy when it listened.
  std::vector<Duration> paths(paths_.begin(), paths_.end());
  std::ranges::sort(paths);
  const Duration usual = paths[paths.size() / 2];
  return usual + most_delay(usual) + (usual - paths.front());
}

}  // namespace zelto::rtc
