#pragma once

#include <memory>
#include <string>

#include "platform/linux/x11_desktops.hpp"
#include "platform/seat.hpp"

namespace zelto::platform {

/// A seat at an X server: `active` tells which server is in front of the person.
std::shared_ptr<Seat> x11_seat(std::string own_display, X11Desktops::ActiveDisplay active);

/// A seat at one server that nobody switches away from.
std::shared_ptr<Seat> x11_seat(const std::string& display);

}  // namespace zelto::platform
