#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/clock.hpp"

namespace zelto::registration {

/// When and where to connect next. Many computers lose the service at once, so chance spreads them.
class ReconnectBackoff {
public:
  /// `addresses` tells how many the service has.
  explicit ReconnectBackoff(std::size_t addresses = 1) : addresses_(addresses) {}

  /// How long to wait before the next address is tried. `registered_for` tells how long the computer was registered.
  Duration next_reconnect_delay(Duration registered_for);

  /// Which of the service's addresses it is now.
  std::size_t address() const { return address_; }

  /// Counts the failures up to six; the person is told.
  int step() const { return std::min<int>(step_, 6); }

private:
  Duration next_base_delay();
  Duration next_delay(Duration registered_for);

  const std::size_t addresses_;
  std::size_t address_ = 0;
  std::uint8_t step_ = 0;
  std::uint8_t quick_retries_ = 0;
};

}  // namespace zelto::registration
