#pragma once

#include <cstdint>
#include <vector>

#include "platform/displays.hpp"
#include "platform/overlay.hpp"

namespace zelto::platform {

/// Pixels of one colour that fill a rectangle.
struct PaintedPart {
  Rectangle area;
  std::uint32_t color = 0;
  bool operator==(const PaintedPart&) const = default;
};

enum class PaintedLayer {
  marks,
  highlights,
  striped_highlights,  // every third row, where nothing else lets the screen shine through
};

/// The pixels that such marks cover on a surface of this size, from top to bottom and from left to right. Where they
/// would fall into too many parts they become coarser.
std::vector<PaintedPart> paint_marks(const std::vector<Mark>& marks, PaintedLayer layer, std::uint32_t width,
                                     std::uint32_t height);

}  // namespace zelto::platform
