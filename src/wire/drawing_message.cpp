/*
 * Carries the steps of a drawing between their typed form and two outer ones: JSON, where points
 * are pairs of numbers, and a compact binary form, with or without the record prefix. Both binary
 * encoders run through one helper, which tests the message before it writes a byte. The decoder
 * puts the stroke it has built to the same test, so both directions hold to the same limits. The
 * thickness of a line on a surface is worked out here too.
 */
#include "wire/drawing_message.hpp"

#include <algorithm>
#include <array>
#include <utility>

namespace zelto::wire {

std::vector<drawing::Point> drawing::PointList::read(json::Reader& reader) {
  std::vector<Point> points;
  reader.enter_array();
  while (reader.next_element()) {
    const auto [x, y] = json::Codec<std::array<std::uint16_t, 2>>::read(reader);
    points.push_back({x, y});
  }
  return points;
}

void drawing::PointList::write(json::Writer& writer, const std::vector<Point>& points) {
  writer.begin_array();
  for (const Point& point : points) json::Codec<std::array<std::uint16_t, 2>>::write(writer, {point.x, point.y});
  writer.end_array();
}

namespace {

constexpr std::uint8_t stroke_kind = 1;
constexpr std::uint8_t undo_kind = 2;
constexpr std::uint8_t clear_kind = 3;

// One byte each for kind, tool, colour, width, done and count, and two for the id. A stroke of 64
// points thus takes 8 + 64 * 4 = 264 bytes.
constexpr std::size_t stroke_header_size = 8;
constexpr std::size_t point_size = 4;
constexpr std::size_t max_points = 64;

void write(ByteWriter<Bytes>& out, const drawing::Stroke& stroke) {
  out.u8(stroke_kind).u16(stroke.id).u8(static_cast<std::uint8_t>(stroke.tool)).u8(stroke.color).u8(stroke.width);
  // The count fits in one byte because encode_behind has already refused more than 64 points.
  out.u8(stroke.done ? 1 : 0).u8(static_cast<std::uint8_t>(stroke.points.size()));
  for (const drawing::Point& point : stroke.points) out.u16(point.x).u16(point.y);
}
void write(ByteWriter<Bytes>& out, const drawing::Undo&) {
  out.u8(undo_kind);
}
void write(ByteWriter<Bytes>& out, const drawing::Clear&) {
  out.u8(clear_kind);
}

std::optional<Bytes> encode_behind(std::string_view prefix, const drawing::Message& message) {
  if (drawing_message_is_invalid(message)) return std::nullopt;
  Bytes bytes;
  bytes.reserve(prefix.size() + stroke_header_size + max_points * point_size);
  ByteWriter out(bytes);
  out.text(prefix);
  std::visit([&](const auto& step) { write(out, step); }, message);
  return bytes;
}

}  // namespace

bool drawing_message_is_invalid(const drawing::Message& message) {
  const auto* stroke = std::get_if<drawing::Stroke>(&message);
  if (!stroke) return false;
  // A stroke without points is of use only to end its line, so it must say done.
  return stroke->color > 4 || stroke->width < 1 || stroke->width > 4 || stroke->points.size() > max_points ||
         (stroke->points.empty() && !stroke->done);
}

std::optional<Bytes> encode_drawing_binary(const drawing::Message& message) {
  return encode_behind("", message);
}

std::optional<Bytes> encode_drawing_record(const drawing::Message& message) {
  return encode_behind(drawing_record_prefix, message);
}

std::optional<drawing::Message> decode_drawing_binary(BytesView bytes) {
  if (bytes.size() == 1 && bytes[0] == undo_kind) return drawing::Undo{};
  if (bytes.size() == 1 && bytes[0] == clear_kind) return drawing::Clear{};

  if (bytes.size() < stroke_header_size) return std::nullopt;
  ByteReader in(bytes);
  // The size check above covers these eight bytes, so none of the reads comes back empty.
  const std::uint8_t kind = *in.u8();
  drawing::Stroke stroke;
  stroke.id = *in.u16();
  const std::uint8_t tool = *in.u8();
  stroke.color = *in.u8();
  stroke.width = *in.u8();
  const std::uint8_t done = *in.u8();
  const std::size_t count = *in.u8();
  // Tested as raw bytes, before the tool becomes an enum and done a bool. If a done of 2 were let
  // in, the message would not be written again as it was read.
  if (kind != stroke_kind || tool > static_cast<std::uint8_t>(drawing::Tool::arrow) || done > 1) return std::nullopt;
  // The length must match exactly: a count of 2 needs 8 more bytes, and a single byte too many is
  // refused as well.
  if (in.remaining() != count * point_size || count > max_points) return std::nullopt;

  stroke.tool = static_cast<drawing::Tool>(tool);
  stroke.done = done == 1;
  stroke.points.resize(count);
  for (drawing::Point& point : stroke.points) {
    point.x = *in.u16();
    point.y = *in.u16();
  }
  drawing::Message message = std::move(stroke);
  if (drawing_message_is_invalid(message)) return std::nullopt;
  return message;
}

double annotation_stroke_width_px(drawing::Tool tool, std::uint8_t width, double surface_height) {
  // In pixels of a surface 1080 pixels high.
  constexpr double line_widths[] = {3, 5, 8, 12};
  constexpr double highlighter_widths[] = {14, 20, 28, 36};
  const auto& widths = tool == drawing::Tool::highlighter ? highlighter_widths : line_widths;
  // A width outside 1 to 4 takes the nearest one, which keeps the index inside the table.
  const double base = widths[std::clamp<int>(width, 1, 4) - 1];
  // Pen width 2 at height 2160 gives 2160 * 5 / 1080 = 10. Pen width 1 at height 100 would give
  // about 0.28 and is raised to 1.
  return std::max(1.0, std::max(surface_height, 1.0) * base / 1080);
}

}  // namespace zelto::wire
