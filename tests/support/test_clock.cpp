#include "support/test_clock.hpp"

#include <sys/time.h>

#include <atomic>
#include <ctime>

namespace {

/// Microseconds since 1970; zero while the real time counts.
std::atomic<std::int64_t> shown = 0;

}  // namespace

/// A program's own function takes the place of the C library's for every library that the program loads.
extern "C" [[gnu::visibility("default")]] int gettimeofday(timeval* __restrict time, void* __restrict) noexcept {
  std::int64_t microseconds = shown;
  if (microseconds == 0) {
    timespec real = {};
    clock_gettime(CLOCK_REALTIME, &real);
    microseconds = real.tv_sec * 1'000'000 + real.tv_nsec / 1000;
  }
  *time = {.tv_sec = microseconds / 1'000'000, .tv_usec = microseconds % 1'000'000};
  return 0;
}

namespace zelto::test {

TestClock::~TestClock() {
  shown = 0;
}

void TestClock::show() const {
  constexpr std::int64_t start = 1'700'000'000'000'000;
  shown = start + std::chrono::duration_cast<std::chrono::microseconds>(now_.time_since_epoch()).count();
}

}  // namespace zelto::test
