#pragma once

#include <cstdint>

#include "base/clock.hpp"

namespace zelto::rtc {

/// A span in ticks of a stream's clock.
constexpr std::int64_t in_ticks(Duration span, std::uint32_t clock_rate) {
  const auto seconds = std::chrono::floor<std::chrono::seconds>(span);  // apart, or long spans would overflow
  return seconds.count() * clock_rate + (span - seconds).count() * clock_rate / 1'000'000'000;
}

/// An instant as reports state it: seconds in the upper half, fractions in the lower. Only differences count, so the
/// clock may start anywhere.
constexpr std::uint64_t ntp_time(Instant now) {
  const auto seconds = std::chrono::floor<std::chrono::seconds>(now.time_since_epoch());
  const auto nanoseconds = static_cast<std::uint64_t>((now.time_since_epoch() - seconds).count());
  return static_cast<std::uint64_t>(seconds.count()) << 32 | (nanoseconds << 32) / 1'000'000'000;
}

/// The middle of such a time: 16 bits of seconds, 16 bits of fractions.
constexpr std::uint32_t short_ntp(std::uint64_t ntp) {
  return static_cast<std::uint32_t>(ntp >> 16);
}

}  // namespace zelto::rtc
