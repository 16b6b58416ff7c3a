#include "media/bgra_frame.hpp"

#include <utility>

namespace zelto::media {

std::string_view frame_layout_error_text(FrameLayoutError error) {
  switch (error) {
    case FrameLayoutError::layout:
      return "invalid or oversized BGRA frame layout";
    case FrameLayoutError::tile:
      return "tile size must be a power of two between 8 and 128";
  }
  return {};
}

tl::expected<BgraFrame, FrameLayoutError> new_bgra_frame(std::uint64_t width, std::uint64_t height,
                                                         std::uint64_t stride, Pixels pixels) {
  const auto is_side = [](std::uint64_t length) { return length >= 1 && length <= max_frame_side; };
  // Dividing instead of multiplying leaves no room for an overflow.
  if (!is_side(width) || !is_side(height) || stride < 4 * width || stride > max_frame_bytes / height ||
      pixels.size() != stride * height) {
    return tl::unexpected(FrameLayoutError::layout);
  }
  return BgraFrame{std::move(pixels), SteadyClock::now(), width, height, stride};
}

}  // namespace zelto::media
