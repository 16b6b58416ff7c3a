/*
 * A token bucket, counted in bytes, decides when each packet may leave. It fills at the pacing
 * rate, which on_feedback sets anew for each picture from the estimate, the limit and the
 * picture's size. The estimate grows when a key frame stays without a new request for long enough,
 * and falls when a request follows one.
 */
#include "peer/video/video_pacer.hpp"

#include <algorithm>
#include <chrono>

namespace zelto::peer {
namespace {

using Seconds = std::chrono::duration<double>;
using namespace std::chrono_literals;

constexpr double least_rate = 75'000;
constexpr double highest_rate = 12'000'000;

}  // namespace

double VideoPacer::rate() const {
  return std::min(estimate_, limit_);
}

void VideoPacer::set_limit(double limit) {
  limit_ = std::clamp(limit, least_rate, highest_rate);
}

void VideoPacer::on_delivery(Instant now, double rate) {
  if (!fast_start_) return;
  constexpr double next_try = 2;  // it was this pacer that let no more arrive
  estimate_ = std::max(estimate_, std::min(next_try * rate, ceiling_));
  // The time until now is paid at the old rate, so this comes before the new one is set.
  refill(now);
  pacing_rate_ = std::max(pacing_rate_, this->rate());
}

double VideoPacer::capacity() const {
  // This is 20 ms of sending, 10'000 bytes at 500'000 a second; below 125'000 a second the fixed
  // 2'500 count.
  return std::max(0.02 * pacing_rate_, 2'500.0);
}

void VideoPacer::refill(Instant now) {
  const Seconds elapsed = std::max(now - last_update_, Duration{});
  last_update_ = std::max(last_update_, now);
  tokens_ = std::min(tokens_ + elapsed.count() * pacing_rate_, capacity());
}

std::optional<Duration> VideoPacer::delay_for_send(Instant now, std::size_t bytes) {
  refill(now);
  const auto size = static_cast<double>(bytes);
  // A packet larger than the bucket leaves once that is full and puts the tokens below zero;
  // otherwise it would wait for ever.
  if (tokens_ >= std::min(size, capacity())) {
    tokens_ -= size;
    return std::nullopt;
  }
  const Seconds wait((size - tokens_) / pacing_rate_);
  return std::max<Duration>(std::chrono::duration_cast<Duration>(wait), 50us);
}

void VideoPacer::on_feedback(Instant now, std::size_t bytes) {
  if (probe_since_ && now - *probe_since_ >= 1500ms) {
    // A key frame sent after the one that has just proved the rate becomes the next probe.
    probe_since_ = last_keyframe_sent_ > probe_since_ ? last_keyframe_sent_ : std::nullopt;
    if (estimate_ < ceiling_ || raise_ceiling(now)) estimate_ = std::min(estimate_ * (fast_start_ ? 4 : 2), ceiling_);
    last_increase_ = now;
  } else if (increase_enabled_ && now - last_increase_ >= 1s) {
    if (estimate_ < ceiling_ || raise_ceiling(now)) estimate_ = std::min(estimate_ * 1.5, ceiling_);
    last_increase_ = now;
  }
  refill(now);
  // A large picture is sent faster than the estimate, to be out in 1.2 seconds: 1'200'000 bytes
  // get at least 1'000'000 a second.
  pacing_rate_ = std::max(rate(), static_cast<double>(bytes) / 1.2);
  tokens_ = std::min(tokens_, capacity());
}

/// Not soon after it proved too high.
bool VideoPacer::raise_ceiling(Instant now) {
  if (ceiling_ >= highest_rate || (last_reduction_ && now - *last_reduction_ < 5s)) return false;
  ceiling_ = std::min(ceiling_ * 1.25, highest_rate);
  return true;
}

void VideoPacer::on_keyframe_sent(Instant now) {
  if (!probe_since_) probe_since_ = now;
  last_keyframe_sent_ = now;
}

void VideoPacer::on_keyframe_request(Instant now) {
  // Further requests change nothing until another key frame is sent, as the first one that counts
  // clears the time.
  if (!last_keyframe_sent_ || now - *last_keyframe_sent_ <= 800ms) return;
  probe_since_.reset();
  last_keyframe_sent_.reset();
  last_reduction_ = last_increase_ = now;
  fast_start_ = false;
  const double less = 0.7 * rate();  // than what was too much
  if (increase_enabled_) {
    estimate_ = less;
  } else {
    // From 2'000'000 with no lower limit, the ceiling becomes 1'500'000 and the estimate about
    // 667'000, which leaves room to probe upwards again.
    ceiling_ = std::max(0.75 * estimate_, least_rate);
    estimate_ = std::min(estimate_ / 3, less);
  }
  estimate_ = std::max(estimate_, least_rate);
}

}  // namespace zelto::peer
