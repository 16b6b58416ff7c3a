#include "media/displays.hpp"

#include <algorithm>

#include "media/bgra_frame.hpp"

namespace zelto::media {
namespace {

constexpr std::uint32_t most_adapters = 32;
constexpr std::uint32_t most_outputs = 32;

}  // namespace

tl::expected<std::vector<DisplayInfo>, CaptureError> list_displays(platform::Displays& displays) {
  const auto outputs = displays.outputs();
  if (!outputs) return tl::unexpected(capture_error_from(outputs.error()));
  std::vector<DisplayInfo> found;
  for (const platform::DisplayOutput& output : *outputs) {
    const std::int64_t width = std::int64_t{output.right} - output.left;
    const std::int64_t height = std::int64_t{output.bottom} - output.top;
    const auto is_side = [](std::int64_t length) {
      return length >= 1 && length <= static_cast<std::int64_t>(max_frame_side);
    };
    if (!output.is_attached || !is_side(width) || !is_side(height)) continue;
    if (output.adapter >= most_adapters || output.output >= most_outputs) continue;
    found.push_back({output.name, output.adapter, output.output, output.left, output.top,
                     static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)});
  }
  return found;
}

std::optional<DisplayInfo> all_displays_bounds(const std::vector<DisplayInfo>& displays) {
  if (displays.empty()) return std::nullopt;
  std::int64_t left = displays.front().left;
  std::int64_t top = displays.front().top;
  std::int64_t right = left;
  std::int64_t bottom = top;
  for (const DisplayInfo& display : displays) {
    left = std::min<std::int64_t>(left, display.left);
    top = std::min<std::int64_t>(top, display.top);
    right = std::max(right, std::int64_t{display.left} + display.width);
    bottom = std::max(bottom, std::int64_t{display.top} + display.height);
  }
  const std::int64_t width = right - left;
  const std::int64_t height = bottom - top;
  constexpr std::int64_t most_pixels = 67'108'864;
  if (width < 2 || width > 32768 || height < 2 || height > 16384 || width * height > most_pixels) return std::nullopt;
  return DisplayInfo{"all",
                     DisplayInfo::all_adapters,
                     0,
                     static_cast<std::int32_t>(left),
                     static_cast<std::int32_t>(top),
                     static_cast<std::uint32_t>(width),
                     static_cast<std::uint32_t>(height)};
}

std::optional<DisplayInfo> current_display(const std::vector<DisplayInfo>& displays, const DisplayInfo& wanted) {
  if (wanted.is_combined()) return all_displays_bounds(displays);
  const auto found = find_same_display(displays, wanted);
  return found == displays.end() ? std::nullopt : std::optional(*found);
}

}  // namespace zelto::media
