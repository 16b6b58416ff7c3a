#pragma once

#include <cstdint>

#include "base/clock.hpp"

namespace zelto::session {

/// One moment on two clocks: lifetimes run on the first, people are told the second.
struct Moment {
  BootInstant instant = BootClock::now();
  std::uint64_t unix_time = unix_seconds();
};

}  // namespace zelto::session
