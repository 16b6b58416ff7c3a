#pragma once

#include <memory>
#include <string_view>

#include "platform/displays.hpp"
#include "platform/linux/x11_desktops.hpp"
#include "platform/overlay.hpp"

namespace zelto::platform {

/// Windows in the shape of the marks on them, on the X server that the person has before them.
Result<std::unique_ptr<Overlay>> open_x11_overlay(std::shared_ptr<X11Desktops> desktops, const Rectangle& area,
                                                  std::string_view title);

}  // namespace zelto::platform
