/*
 * Turns strokes, whose coordinates run from 0 to 65535, into marks in pixels of a display, and
 * builds the picture of the pointer. Each stroke becomes a dot, a line or an arrow, and an arrow
 * may need two marks, one for the shaft and one for the head. It keeps no state, so the same input
 * gives the same marks.
 */
#include "features/drawings/marks.hpp"

#include <algorithm>
#include <array>
#include <cmath>

namespace zelto::features {
namespace {

using platform::Mark;
using Point = Mark::Point;
using wire::drawing::Stroke;
using wire::drawing::Tool;

constexpr std::array<std::uint32_t, 5> palette = {0xe5322d, 0xffd400, 0x22b14c, 0x1e7bff, 0xffffff};

/// The shaft ends inside the head, whose point is where the stroke ends.
void add_arrow(std::vector<Mark>& marks, Mark mark, double surface_height) {
  const Point from = mark.points.front(), to = mark.points.back();
  const double length = std::hypot(to.x - from.x, to.y - from.y);
  // A direction cannot be worked out from a length near zero, so such an arrow becomes a dot.
  if (length < 1) {
    mark.kind = Mark::Kind::dot;
    mark.points = {to};
    marks.push_back(std::move(mark));
    return;
  }
  // 12 pixels on a height of 1080 and 24 on 2160, or three times the width if that is more, but
  // not longer than the arrow itself.
  const double head = std::min(std::max(3 * mark.width, std::max(surface_height, 1.0) * 12 / 1080), length);
  const Point ahead{(to.x - from.x) / length, (to.y - from.y) / length};
  // Goes back from the tip and then to the side. For an arrow to the right, place(12, 6) is 12
  // pixels left of the tip and 6 below it.
  const auto place = [&](double back, double aside) {
    return Point{to.x - back * ahead.x - aside * ahead.y, to.y - back * ahead.y + aside * ahead.x};
  };
  if (length > head) {
    mark.points = {from, place(0.8 * head, 0)};
    // Copied and not moved, because the head below uses the same mark.
    marks.push_back(mark);
  }
  mark.kind = Mark::Kind::area;
  mark.points = {to, place(head, 0.53 * head), place(head, -0.53 * head)};
  marks.push_back(std::move(mark));
}

}  // namespace

std::vector<Mark> marks_of(const std::vector<Stroke>& strokes, std::uint32_t width, std::uint32_t height) {
  const auto pixel = [](std::uint16_t place, std::uint32_t size) {
    // 65535 falls on pixel 1919 of 1920. A size of 0 is treated as 1, so that the subtraction
    // cannot wrap around.
    return static_cast<double>(place) * (std::max(size, 1u) - 1) / 65535;
  };
  std::vector<Mark> marks;
  for (const Stroke& stroke : strokes) {
    Mark mark{.width = wire::annotation_stroke_width_px(stroke.tool, stroke.width, height),
              .color = palette[std::min<std::size_t>(stroke.color, palette.size() - 1)],
              .is_highlight = stroke.tool == Tool::highlighter};
    for (const auto& [x, y] : stroke.points) {
      const Point point{pixel(x, width), pixel(y, height)};
      // Repeated points are dropped, so a stroke that stayed on one pixel becomes a dot and not a
      // line without length.
      if (mark.points.empty() || mark.points.back() != point) mark.points.push_back(point);
    }
    if (mark.points.empty()) continue;
    if (stroke.tool == Tool::arrow) {
      add_arrow(marks, std::move(mark), height);
    } else {
      mark.kind = mark.points.size() == 1 ? Mark::Kind::dot : Mark::Kind::line;
      marks.push_back(std::move(mark));
    }
  }
  return marks;
}

std::vector<Mark> pointer_marks() {
  const Point middle{pointer_size / 2.0, pointer_size / 2.0};
  const auto disc = [&](double width, std::uint32_t color) {
    return Mark{.kind = Mark::Kind::dot, .points = {middle}, .width = width, .color = color};
  };
  constexpr std::uint32_t black = 0, red = 0xba2034, white = 0xffffff;
  // From the largest to the smallest, as each disc lies on the one before: 32 under 30 leaves a
  // rim of 1 pixel. The surface of 34 leaves another pixel free on each side.
  return {disc(32, black), disc(30, red), disc(10, black), disc(8, white)};
}

}  // namespace zelto::features
