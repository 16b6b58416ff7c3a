#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "media/capture_error.hpp"
#include "platform/displays.hpp"

namespace zelto::media {

/// One display that can be shared, or the area of all of them together.
struct DisplayInfo {
  static constexpr std::uint32_t all_adapters = 0xFFFFFFFF;

  std::string name;
  std::uint32_t adapter = 0;
  std::uint32_t output = 0;
  std::int32_t left = 0;
  std::int32_t top = 0;
  std::uint32_t width = 0;
  std::uint32_t height = 0;

  bool is_combined() const { return adapter == all_adapters; }
  platform::Rectangle area() const { return {left, top, width, height}; }

  bool operator==(const DisplayInfo&) const = default;
};

/// The displays that are on, by adapter and then by output. There may be none.
tl::expected<std::vector<DisplayInfo>, CaptureError> list_displays(platform::Displays& displays);

/// The entry for all displays together; nothing when there are none or their area is too large.
std::optional<DisplayInfo> all_displays_bounds(const std::vector<DisplayInfo>& displays);

/// Finds a display in a new list of displays or outputs. Places there shift when others come and go, so a name that is
/// unique decides alone.
template <class List>
auto find_same_display(const List& list, const DisplayInfo& wanted) {
  const auto has_name = [&](const auto& entry) { return entry.name == wanted.name; };
  const bool is_unique = std::ranges::count_if(list, has_name) == 1;
  return std::ranges::find_if(list, [&](const auto& entry) {
    return has_name(entry) && (is_unique || (entry.adapter == wanted.adapter && entry.output == wanted.output));
  });
}

/// The display as it is now, or the present area of all of them; nothing when it is gone.
std::optional<DisplayInfo> current_display(const std::vector<DisplayInfo>& displays, const DisplayInfo& wanted);

}  // namespace zelto::media
