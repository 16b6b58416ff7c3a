#pragma once

#include <memory>
#include <string>

#include "platform/linux/x11_desktops.hpp"
#include "platform/seat.hpp"

namespace zelto::platform {

/// A seat at an X server: `active` tells which server is in front of the person. Without an address for it, the sound
/// is that of this person.
std::shared_ptr<Seat> x11_seat(std::string own_display, X11Desktops::ActiveDisplay active,
                               std::string sound_server = "");

/// A seat at one server that nobody switches away from, and silent if it gets no sound server.
std::shared_ptr<Seat> x11_seat(const std::string& display, std::string sound_server = "unix:/dev/null");

}  // namespace zelto::platform
