/*
 * Holds the binary and JSON forms of a drawing step to exact bytes and text, and the line widths
 * to exact numbers. Good messages are encoded, compared and decoded again; bad ones are tried in
 * both directions, as strokes that must not be encoded and as bytes or JSON that must not be read.
 */
#include "wire/drawing_message.hpp"

#include <gtest/gtest.h>

#include "base/encoding.hpp"

namespace zelto::wire {
namespace {

using drawing::Stroke;
using drawing::Tool;

std::vector<drawing::Point> points(std::size_t count) {
  // 258 is 0x0102, so its two bytes differ.
  return std::vector<drawing::Point>(count, {1, 258});
}

TEST(DrawingMessage, crosses_in_its_binary_form) {
  // In hex: 01 kind, 0007 id, 00 pen, 01 colour, 02 width, 00 not done, 02 points, then 0064 00c8
  // and ffff 0000, each number with its high byte first.
  const Stroke stroke{.id = 7, .color = 1, .width = 2, .points = {{100, 200}, {65535, 0}}};
  const std::pair<drawing::Message, std::string> cases[] = {
      {stroke,
       "01000700010200020064"
       "00c8ffff0000"},
      {Stroke{.id = 0x1234, .tool = Tool::arrow, .color = 4, .width = 4, .done = true}, "0112340204040100"},
      {drawing::Undo{}, "02"},
      {drawing::Clear{}, "03"},
  };
  for (const auto& [message, hex] : cases) {
    const auto bytes = encode_drawing_binary(message);
    ASSERT_TRUE(bytes) << hex;
    EXPECT_EQ(to_hex(*bytes), hex);
    EXPECT_EQ(decode_drawing_binary(*bytes), message) << hex;
  }
  const auto record = encode_drawing_record(stroke);
  EXPECT_EQ(as_text(*record).substr(0, 14), "zelto-draw-v1:");
  // 14 bytes of prefix, 8 of header and 2 * 4 for the points.
  EXPECT_EQ(record->size(), 30u);
  EXPECT_EQ(encode_drawing_binary(Stroke{.points = points(64)})->size(), 264u);
}

TEST(DrawingMessage, strokes_outside_the_rules_do_not_cross) {
  const std::pair<const char*, Stroke> cases[] = {
      {"no point and not done", {}},
      {"too many points", {.points = points(65)}},
      {"unknown colour", {.color = 5, .points = points(1)}},
      {"no width", {.width = 0, .points = points(1)}},
      {"too wide", {.width = 5, .points = points(1)}},
  };
  for (const auto& [name, stroke] : cases) EXPECT_FALSE(encode_drawing_record(stroke)) << name;
}

TEST(DrawingMessage, refuses_bytes_that_are_no_message) {
  // The cases for tool, done, kind and the empty stroke have the right length, so it is the value
  // that gets them refused. The last one says 0x41 = 65 points and brings all 65 * 4 bytes, so
  // only the limit of 64 can stop it.
  const std::pair<const char*, std::string> cases[] = {
      {"nothing", ""},
      {"stroke of one byte", "01"},
      {"byte behind undo", "0200"},
      {"half a point", "010007000102000100"},
      {"point missing", "0100070001020001"},
      {"unknown tool", "0100070301020100"},
      {"done is 2", "0100070001020200"},
      {"unknown kind", "0400070001020100"},
      {"no point and not done", "0100070001020000"},
      {"too many points", "0100070001020041" + std::string(65 * 8, '0')},
  };
  for (const auto& [name, hex] : cases) EXPECT_FALSE(decode_drawing_binary(*from_hex(hex))) << name;
}

TEST(DrawingMessage, is_read_from_json) {
  const std::string stroke =
      R"({"kind":"stroke","id":7,"tool":"pen","color":1,"width":2,"points":[[100,200],[65535,0]],"done":false})";
  const auto message = json::read<drawing::Message>(stroke);
  EXPECT_EQ(message, drawing::Message(Stroke{.id = 7, .color = 1, .width = 2, .points = {{100, 200}, {65535, 0}}}));
  EXPECT_EQ(json::write(message), stroke);
  // The kind need not come first, and an undo puts up with a field it does not know. A stroke does
  // not, as the case with the note below shows.
  EXPECT_EQ(json::read<drawing::Message>(R"({"id":1,"kind":"undo"})"), drawing::Message(drawing::Undo{}));

  for (const auto& [part, instead] : std::initializer_list<std::pair<std::string, std::string>>{
           {"[100,200]", "[100,200,300]"},
           {"[100,200]", R"({"x":100,"y":200})"},
           {"[100,200]", "[100,65536]"},
           {"\"pen\"", "\"Pen\""},
           {"false", "0"},
           {"\"id\":7,", ""},
           {"\"id\":7,", R"("id":7,"note":7,)"},
       }) {
    std::string altered = stroke;
    // Swaps one part of the good text, so each exception stems from that part: a third coordinate,
    // a number above 65535, a word in the wrong case, a missing field or an extra one.
    altered.replace(altered.find(part), part.size(), instead);
    EXPECT_THROW(json::read<drawing::Message>(altered), json::Error) << altered;
  }
}

TEST(DrawingMessage, lines_grow_with_the_surface) {
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::pen, 1, 1080), 3);
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::highlighter, 4, 1080), 36);
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::pen, 2, 2160), 10);
  // 720 * 8 / 1080 = 16 / 3, which shows that the result is not rounded to whole pixels.
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::arrow, 3, 720), 16.0 / 3);
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::pen, 1, 100), 1);
  // Width 0 counts as 1 and a height below 1 as 1, so 14 / 1080 is raised to the least thickness.
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::highlighter, 0, -5), 1);
  EXPECT_DOUBLE_EQ(annotation_stroke_width_px(Tool::pen, 200, 1080), 12);
}

}  // namespace
}  // namespace zelto::wire
