#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace zelto {

using Duration = std::chrono::nanoseconds;

/// Monotonic time for waits, deadlines and measurements. It stands still while the computer sleeps.
using SteadyClock = std::chrono::steady_clock;
using Instant = SteadyClock::time_point;

/// Monotonic time that goes on while the computer sleeps: what lifetimes and permits are measured on.
struct BootClock {
  using duration = Duration;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<BootClock>;
  static constexpr bool is_steady = true;
  static time_point now();
};
using BootInstant = BootClock::time_point;

/// Seconds since 1970 by the clock of this computer.
std::uint64_t unix_seconds();

/// Seconds since 1970 as tickets and tokens mean them. The clocks of many computers are wrong, or somebody sets them
/// right while a session lasts: where theirs differs, the time counts that the services told.
std::uint64_t service_seconds();

/// Whoever issues tickets or tokens has just told the time by one of them. Nobody else is asked: it decides how long
/// they hold.
void note_service_time(std::uint64_t unix_seconds);

/// Whether two clocks show the same, but for what answers take on their way.
constexpr bool is_about_same_time(std::int64_t one, std::int64_t other) {
  return one - other <= 10 && other - one <= 10;
}

/// `service_seconds` for what must not be decided without a clock: one that stands before 1970 ends the operation.
std::uint64_t unix_time_now();

/// Seconds since 1970 as "2026-01-31T09:05:00Z".
std::string format_utc_timestamp(std::uint64_t unix_seconds);

}  // namespace zelto
