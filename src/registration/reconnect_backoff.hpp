#pragma once

#include <algorithm>
#include <cstdint>

#include "base/clock.hpp"

namespace zelto::registration {

/// How long to wait before the next connection. Many computers lose the service at once, so chance spreads them.
class ReconnectBackoff {
public:
  /// `registered_for` tells how long the computer was registered this time.
  Duration next_reconnect_delay(Duration registered_for);

  /// Counts the failures up to six; the person is told.
  int step() const { return std::min<int>(step_, 6); }

private:
  Duration next_base_delay();

  std::uint8_t step_ = 0;
  std::uint8_t quick_retries_ = 0;
};

}  // namespace zelto::registration
