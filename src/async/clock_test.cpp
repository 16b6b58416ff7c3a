#include "async/clock.hpp"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <ctime>

#include "async/runtime.hpp"
#include "async/within.hpp"

namespace {

std::atomic<int> seconds_suspended = 0;

}  // namespace

/// As after a suspend, the one clock that goes on meanwhile is ahead. A program's own function takes the place of the C
/// library's.
extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) noexcept {
  const long result = ::syscall(SYS_clock_gettime, clock, time);
  if (clock == CLOCK_BOOTTIME) time->tv_sec += seconds_suspended;
  return static_cast<int>(result);
}

namespace zelto::async {
namespace {

using namespace std::chrono_literals;

TEST(Clock, a_long_wait_is_over_soon_after_a_suspend_that_was_longer) {
  const Runtime runtime({"test", 1});
  const Clock clock;
  auto sleeper = runtime.spawn([](Clock clock) -> Awaitable<> { co_await take(clock.after(1h)); }(clock));
  std::this_thread::sleep_for(20ms);
  const Instant woken = SteadyClock::now();
  seconds_suspended = 2 * 60 * 60;
  EXPECT_TRUE(runtime.spawn(within(5s, sleeper.join())).wait().value());
  EXPECT_LT(SteadyClock::now() - woken, 1500ms);
  seconds_suspended = 0;
}

}  // namespace
}  // namespace zelto::async
