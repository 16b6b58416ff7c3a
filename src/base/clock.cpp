#include "base/clock.hpp"

#include <fmt/format.h>

#include <atomic>
#include <ctime>

#include "base/error.hpp"

namespace zelto {
namespace {

/// What the clocks of the services showed when the boot clock stood at 0, and what the one of this computer would have
/// shown. The first is 0 until somebody has told the time.
std::atomic<std::int64_t> services_at_boot = 0, own_at_boot = 0;

std::int64_t boot_seconds() {
  return std::chrono::floor<std::chrono::seconds>(BootClock::now().time_since_epoch()).count();
}

}  // namespace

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

std::uint64_t service_seconds() {
  const std::uint64_t own = unix_seconds();
  const std::int64_t at_boot = services_at_boot, boot = boot_seconds();
  if (at_boot == 0) return own;
  // Whoever has put the clock forward since has set it right. So does a virtual machine that was paused, and its boot
  // clock stays behind. Putting it back makes it no earlier than the services have told.
  const std::int64_t here = static_cast<std::int64_t>(own), told = at_boot + boot;
  const bool was_set = !is_about_same_time(here - boot, own_at_boot);
  return is_about_same_time(here, told) || (was_set && here > told) ? own : static_cast<std::uint64_t>(told);
}

void note_service_time(std::uint64_t unix_seconds) {
  const std::int64_t boot = boot_seconds();
  own_at_boot = static_cast<std::int64_t>(zelto::unix_seconds()) - boot;
  services_at_boot = static_cast<std::int64_t>(unix_seconds) - boot;
}

std::uint64_t unix_time_now() {
  const std::uint64_t now = service_seconds();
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
