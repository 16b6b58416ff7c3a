#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

#include "base/bytes.hpp"
#include "base/json.hpp"

namespace zelto::wire {

namespace drawing {

enum class Tool : std::uint8_t { pen, highlighter, arrow };
constexpr auto json_words(json::Tag<Tool>) {
  return json::words<Tool>({{"pen", Tool::pen}, {"highlighter", Tool::highlighter}, {"arrow", Tool::arrow}});
}

/// A place on the shared display. 0 is its left or upper edge, 65535 its right or lower one.
struct Point {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
  bool operator==(const Point&) const = default;
};

/// Points travel as [x, y].
struct PointList {
  static std::vector<Point> read(json::Reader& reader);
  static void write(json::Writer& writer, const std::vector<Point>& points);
};

/// The next points of a line. Messages with the same number build one line, up to the one that says `done`.
struct Stroke {
  std::uint16_t id = 0;
  Tool tool = Tool::pen;
  /// Red, yellow, green, blue, white.
  std::uint8_t color = 0;
  /// From 1, the thinnest, to 4.
  std::uint8_t width = 1;
  std::vector<Point> points;
  bool done = false;
  bool operator==(const Stroke&) const = default;
};
constexpr auto json_record(json::Tag<Stroke>) {
  return json::strict_record(json::field("id", &Stroke::id), json::field("tool", &Stroke::tool),
                             json::field("color", &Stroke::color), json::field("width", &Stroke::width),
                             json::field("points", &Stroke::points, json::as<PointList>),
                             json::field("done", &Stroke::done));
}

/// Takes back the sender's newest line.
struct Undo {
  bool operator==(const Undo&) const = default;
};

/// Takes away all lines of the sender.
struct Clear {
  bool operator==(const Clear&) const = default;
};

/// One step of a drawing that a viewer makes on the host's screen.
using Message = std::variant<Stroke, Undo, Clear>;
constexpr auto json_tagged(json::Tag<Message>) {
  return json::tagged("kind", json::alternative<Stroke>("stroke"), json::alternative<Undo>("undo"),
                      json::alternative<Clear>("clear"));
}

}  // namespace drawing

inline constexpr std::string_view drawing_message_error_text = "invalid drawing message";
inline constexpr std::string_view drawing_record_prefix = "zelto-draw-v1:";

bool drawing_message_is_invalid(const drawing::Message& message);

/// The message as it stands behind the prefix of a drawing record; nothing for an invalid one.
std::optional<Bytes> encode_drawing_binary(const drawing::Message& message);
std::optional<drawing::Message> decode_drawing_binary(BytesView bytes);

/// The whole control record; nothing for an invalid message.
std::optional<Bytes> encode_drawing_record(const drawing::Message& message);

/// How thick a line is on a surface of this height.
double annotation_stroke_width_px(drawing::Tool tool, std::uint8_t width, double surface_height);

}  // namespace zelto::wire
