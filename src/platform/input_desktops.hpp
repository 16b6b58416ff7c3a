#pragma once

#include <string>

#include "platform/failure.hpp"

namespace zelto::platform {

/// A computer shows one of its desktops at a time and sends the input there; a thread sees and touches the desktop that
/// it works on. Desktops go by their names.
class InputDesktops {
public:
  virtual ~InputDesktops() = default;

  /// The one that the person at the computer has before them. Access is denied while that is somebody else's.
  virtual Result<std::string> input_desktop() = 0;

  /// The one that the calling thread works on; empty when there is none.
  virtual std::string thread_desktop() = 0;
  virtual Result<void> move_thread(const std::string& desktop) = 0;

  /// False when no person can sit where the calling thread works, or programs may not see what they see.
  virtual bool is_interactive() = 0;
};

}  // namespace zelto::platform
