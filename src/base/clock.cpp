#include "base/clock.hpp"

#include <fmt/format.h>

#include <ctime>

#include "base/error.hpp"

namespace zelto {

BootClock::time_point BootClock::now() {
#ifdef CLOCK_BOOTTIME
  constexpr clockid_t clock = CLOCK_BOOTTIME;
#else
  constexpr clockid_t clock = CLOCK_MONOTONIC;
#endif
  timespec time{};
  clock_gettime(clock, &time);
  return time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
}

std::uint64_t unix_seconds() {
  const auto since = std::chrono::system_clock::now().time_since_epoch();
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(since).count();
  return seconds < 0 ? 0 : static_cast<std::uint64_t>(seconds);
}

std::uint64_t unix_time_now() {
  const std::uint64_t now = unix_seconds();
  require(now != 0, "System clock is unavailable");
  return now;
}

std::string format_utc_timestamp(std::uint64_t unix_seconds) {
  using namespace std::chrono;
  const auto when = sys_seconds(seconds(unix_seconds));
  const auto day = floor<days>(when);
  const year_month_day date(day);
  const hh_mm_ss time(when - day);
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}Z", static_cast<int>(date.year()),
                     static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), time.hours().count(),
                     time.minutes().count(), time.seconds().count());
}

}  // namespace zelto
