#pragma once

#include <memory>
#include <string>

#include "platform/protections.hpp"

namespace zelto::platform {

/// Lays a window with a text over the whole X screen that no picture shows. Keys and clicks reach what lies beneath.
/// The server removes it when this process ends, however that happens.
Result<std::unique_ptr<Protection>> cover_x11_screen(const std::string& display, std::string text);

}  // namespace zelto::platform
