#pragma once

#include <cstdint>

#include "async/clock.hpp"
#include "base/clock.hpp"

namespace zelto::session {

/// One moment on two clocks: lifetimes run on the first, people are told the second.
struct Moment {
  BootInstant instant = BootClock::now();
  std::uint64_t unix_time = service_seconds();
};

/// By the clock of a long-lived task.
inline Moment moment_of(const async::Clock& clock) {
  return {clock.now(), clock.unix_now()};
}

}  // namespace zelto::session
