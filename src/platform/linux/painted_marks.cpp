#include "platform/linux/painted_marks.hpp"

#include <cairo/cairo.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <ranges>
#include <span>

namespace zelto::platform {
namespace {

/// A shape of more pieces can keep an X server busy for a second, and one of 32,768 or more it misreads.
constexpr std::size_t most_parts = 8192;

/// Painting more than this would keep a processor busy for seconds. No hand draws so much before it fades.
constexpr double most_paint = 1'000'000;

struct Release {
  void operator()(cairo_t* context) const { cairo_destroy(context); }
  void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
};

using MarksOfLayer = std::vector<const Mark*>;

/// How much work a mark is, about in pixels of its length.
double paint_of(const Mark& mark) {
  constexpr double each_point = 20;
  double paint = each_point;
  for (std::size_t i = 1; i < mark.points.size(); ++i) {
    const Mark::Point &from = mark.points[i - 1], &to = mark.points[i];
    paint += each_point + std::hypot(to.x - from.x, to.y - from.y);
  }
  return paint;
}

/// Those that belong to the layer. The newest is always there, and older ones as far as it is not too much.
MarksOfLayer marks_on(PaintedLayer layer, const std::vector<Mark>& marks) {
  MarksOfLayer chosen;
  double room = most_paint;
  for (const Mark& mark : std::views::reverse(marks)) {
    if (mark.is_highlight != (layer != PaintedLayer::marks) || mark.points.empty()) continue;
    const double paint = paint_of(mark);
    if (paint > room && !chosen.empty()) continue;
    room -= paint;
    chosen.push_back(&mark);
  }
  std::ranges::reverse(chosen);
  return chosen;
}

/// The part of the surface that marks can touch, in blocks of `block` pixels each way.
Rectangle extent_of(const MarksOfLayer& marks, std::uint32_t width, std::uint32_t height, std::uint32_t block) {
  double left = width, top = height, right = 0, bottom = 0;
  for (const Mark* const mark : marks) {
    const double reach = mark->width / 2 + 2 * block;
    for (const Mark::Point& point : mark->points) {
      left = std::min(left, point.x - reach);
      top = std::min(top, point.y - reach);
      right = std::max(right, point.x + reach);
      bottom = std::max(bottom, point.y + reach);
    }
  }
  const auto first = [&](double edge) { return static_cast<std::int32_t>(std::max(edge, 0.0) / block); };
  const auto end = [&](double edge, double size) {
    return static_cast<std::int32_t>(std::ceil(std::min(edge, size) / block));
  };
  const std::int32_t columns = end(right, width) - first(left), rows = end(bottom, height) - first(top);
  if (columns <= 0 || rows <= 0) return {};
  return {first(left), first(top), static_cast<std::uint32_t>(columns), static_cast<std::uint32_t>(rows)};
}

/// In short pieces, since a line that crosses itself often takes for ever in one.
void paint_line(cairo_t* context, const std::vector<Mark::Point>& points) {
  constexpr std::size_t longest_piece = 16;
  for (std::size_t first = 0; first + 1 < points.size(); first += longest_piece) {
    const std::size_t last = std::min(first + longest_piece, points.size() - 1);
    for (std::size_t i = first; i <= last; ++i) cairo_line_to(context, points[i].x, points[i].y);
    cairo_stroke(context);
  }
}

void paint(cairo_t* context, const Mark& mark, std::uint32_t block) {
  const auto part = [&](int shift) { return (mark.color >> shift & 0xff) / 255.0; };
  const double width = std::max<double>(mark.width, block);
  cairo_set_source_rgb(context, part(16), part(8), part(0));
  switch (mark.kind) {
    case Mark::Kind::line:
      cairo_set_line_width(context, width);
      return paint_line(context, mark.points);
    case Mark::Kind::area:
      for (const Mark::Point& point : mark.points) cairo_line_to(context, point.x, point.y);
      return cairo_fill(context);
    case Mark::Kind::dot:
      cairo_arc(context, mark.points.front().x, mark.points.front().y, width / 2, 0, 2 * std::numbers::pi);
      return cairo_fill(context);
  }
}

/// Each pixel that is painted stands for a block of the surface.
std::vector<PaintedPart> paint_blocks(const MarksOfLayer& marks, const Rectangle& extent, std::uint32_t block,
                                      unsigned row_distance) {
  const std::unique_ptr<cairo_surface_t, Release> surface(
      cairo_image_surface_create(CAIRO_FORMAT_ARGB32, static_cast<int>(extent.width), static_cast<int>(extent.height)));
  const std::unique_ptr<cairo_t, Release> context(cairo_create(surface.get()));
  cairo_translate(context.get(), -extent.left, -extent.top);
  cairo_scale(context.get(), 1.0 / block, 1.0 / block);
  cairo_set_antialias(context.get(), CAIRO_ANTIALIAS_NONE);  // a pixel belongs to a mark or it does not
  cairo_set_line_cap(context.get(), CAIRO_LINE_CAP_ROUND);
  cairo_set_line_join(context.get(), CAIRO_LINE_JOIN_ROUND);
  for (const Mark* const mark : marks) paint(context.get(), *mark, block);
  cairo_surface_flush(surface.get());

  std::vector<PaintedPart> parts;
  const unsigned char* const memory = cairo_image_surface_get_data(surface.get());
  const auto pitch = static_cast<std::size_t>(cairo_image_surface_get_stride(surface.get()));
  if (memory == nullptr) return parts;
  const auto on_surface = [&](std::int32_t place) { return place * static_cast<std::int32_t>(block); };
  for (std::uint32_t y = 0; y < extent.height; ++y) {
    const std::int32_t row = extent.top + static_cast<std::int32_t>(y);
    if (static_cast<unsigned>(row) % row_distance != 0) continue;
    const std::span pixels(reinterpret_cast<const std::uint32_t*>(memory + y * pitch), extent.width);
    for (auto first = pixels.begin(); first != pixels.end();) {
      const auto end = std::find_if(first, pixels.end(), [&](std::uint32_t pixel) { return pixel != *first; });
      if (*first != 0) {
        const auto column = extent.left + static_cast<std::int32_t>(first - pixels.begin());
        const auto width = static_cast<std::uint32_t>(end - first) * block;
        parts.push_back({{on_surface(column), on_surface(row), width, block}, *first & 0xffffff});
      }
      first = end;
    }
  }
  return parts;
}

}  // namespace

std::vector<PaintedPart> paint_marks(const std::vector<Mark>& marks, PaintedLayer layer, std::uint32_t width,
                                     std::uint32_t height) {
  const MarksOfLayer painted = marks_on(layer, marks);
  std::vector<PaintedPart> parts;
  for (std::uint32_t block = 1; parts.empty() || parts.size() > most_parts; block *= 2) {
    const Rectangle extent = extent_of(painted, width, height, block);
    if (extent.width == 0) return {};
    parts = paint_blocks(painted, extent, block, layer == PaintedLayer::striped_highlights ? 3 : 1);
    if (parts.empty()) return parts;
  }
  return parts;
}

}  // namespace zelto::platform
