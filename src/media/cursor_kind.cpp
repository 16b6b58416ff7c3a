/*
 * Converts pointer shapes to names and back through one table, so both directions agree while its
 * order matches the enumeration.
 */
#include "media/cursor_kind.hpp"

#include <algorithm>
#include <array>

namespace zelto::media {
namespace {

/// In the order of `PointerShape`.
constexpr std::array<std::string_view, 11> names = {
    "arrow",       "ibeam",     "pointing", "resize_ew", "resize_ns",   "resize_nwse",
    "resize_nesw", "crosshair", "wait",     "grab",      "not_allowed",
};

}  // namespace

std::string_view cursor_kind_name(CursorKind kind) {
  // The index is not checked, so the kind must be an enumerator from 0 to 10.
  return names[static_cast<std::size_t>(kind)];
}

std::optional<CursorKind> parse_cursor_kind(std::string_view name) {
  const auto found = std::ranges::find(names, name);
  if (found == names.end()) return std::nullopt;
  // The position is the enumerator: "resize_ew" stands at 3.
  return static_cast<CursorKind>(found - names.begin());
}

CursorKind current_cursor_kind(platform::Displays& displays) {
  return displays.pointer_shape().value_or(CursorKind::arrow);
}

}  // namespace zelto::media
