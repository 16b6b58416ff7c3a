#pragma once

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "base/clock.hpp"

namespace zelto::helper {

/// When the host on the sign-in screen tries again to register, and when it looks for a newer program.
class HostPace {
public:
  /// Longer each time, also when a registration succeeded in between: a host that fails often asks rarely.
  Duration next_pause() {
    constexpr std::chrono::seconds longest(60);
    return std::exchange(pause_, std::min<Duration>(2 * pause_, longest));
  }

  void begin_registration() { next_check_.reset(); }

  /// To be asked whenever an update would disturb nobody. The first one waits until the computer has settled.
  bool is_update_check_due(BootInstant now) {
    if (!next_check_) next_check_ = now + std::chrono::minutes(2);
    if (now < *next_check_) return false;
    next_check_ = now + std::chrono::minutes(15);
    return true;
  }

private:
  Duration pause_ = std::chrono::seconds(5);
  std::optional<BootInstant> next_check_;
};

}  // namespace zelto::helper
