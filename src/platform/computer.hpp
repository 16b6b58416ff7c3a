#pragma once

#include <string_view>

#include "base/clock.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// What is asked of the computer itself rather than of its desktop. Blocks, for some seconds at most.
class Computer {
public:
  virtual ~Computer() = default;

  /// Succeeds when the computer will restart after the delay. People who work on it are told the reason.
  virtual Result<void> restart(Duration delay, std::string_view reason) = 0;

  /// Succeeds once the desktop asks for the password of whoever uses it.
  virtual Result<void> lock() = 0;
};

}  // namespace zelto::platform
