#pragma once

#include <optional>
#include <string_view>

#include "platform/displays.hpp"

namespace zelto::media {

/// What the host's pointer is for. Its name is what the viewer is sent and what the application is given.
using CursorKind = platform::PointerShape;

std::string_view cursor_kind_name(CursorKind kind);
std::optional<CursorKind> parse_cursor_kind(std::string_view name);

/// The arrow when the pointer cannot be looked at.
CursorKind current_cursor_kind(platform::Displays& displays);

}  // namespace zelto::media
