#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// The hands of a person who sits at a `VirtualServer`: they move its own keyboard and mouse, not those that programs
/// use.
class PersonsHands {
public:
  explicit PersonsHands(const std::string& display);

  void key(std::uint8_t code, bool down) const;
  void button(std::uint8_t number, bool down) const;

private:
  void send(std::uint8_t device, std::uint8_t event, std::uint8_t detail) const;

  std::shared_ptr<X11Connection> x_;
  std::uint8_t keyboard_ = 0;
  std::uint8_t mouse_ = 0;
};

}  // namespace zelto::platform
