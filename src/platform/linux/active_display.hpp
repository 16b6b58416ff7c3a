#pragma once

#include <string>

#include "platform/failure.hpp"

namespace zelto::platform {

/// Tells whether an X server has the screen and the keyboard, or another session of the computer has them.
class ActiveDisplay {
public:
  explicit ActiveDisplay(std::string display) : display_(std::move(display)) {}

  /// The display while its session is active. A server that no session claims counts as active: nobody can switch away
  /// from it.
  Result<std::string> operator()();

private:
  std::string display_;
  std::string session_;
};

}  // namespace zelto::platform
