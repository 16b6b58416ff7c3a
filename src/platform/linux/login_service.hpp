#pragma once

#include <string>

#include "platform/computer.hpp"

namespace zelto::platform {

/// Asks the login service over the bus of the computer, and for a lock also the desktop of an X server.
class LoginService : public Computer {
public:
  explicit LoginService(std::string display) : display_(std::move(display)) {}

  Result<void> restart(Duration delay, std::string_view reason) override;
  Result<void> lock() override;

private:
  const std::string display_;
};

}  // namespace zelto::platform
