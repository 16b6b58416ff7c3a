/*
 * Feeds JSON texts to `parse_input_event_text` and compares what `input_from_event` makes of them,
 * then lists texts that must not be read at all.
 */
#include "wire/input_event.hpp"

#include <gtest/gtest.h>

#include <string>

namespace zelto::wire {
namespace {

TEST(InputEvent, becomes_the_packet_that_it_stands_for) {
  // Fields may come in any order, with "kind" last. Button 6 is read although no packet may carry
  // it, since parsing checks just the type's range. "release_all" has no record of its own, so
  // unknown and even repeated fields pass there.
  const std::pair<const char*, std::optional<Input>> cases[] = {
      {R"({"kind":"text","text":"h\u00e9"})", input::Text{SecretText("h\xc3\xa9")}},
      {R"({"usage":4,"down":true,"kind":"key"} )", input::Key{4, true}},
      {R"({"kind":"pointer","x":65535,"y":0})", input::Pointer{3, 65535, 0}},
      {R"({"kind":"button","button":6,"down":true})", input::Button{6, true}},
      {R"({"kind":"button_click","down":false,"button":1,"clicks":2})", input::ButtonClick{1, false, 2}},
      {R"({"kind":"wheel","horizontal":-32768,"vertical":32767})", input::Wheel{-32768, 32767}},
      {R"({"more":[{}],"kind":"release_all","more":1})", input::ReleaseAll{}},
      {R"({"kind":"select_display","index":2})", std::nullopt},
      {R"({"kind":"action","name":"lock"})", std::nullopt},
  };
  for (const auto& [text, input] : cases) {
    const auto event = parse_input_event_text(text);
    // Events without a packet must still be read; their `nullopt` is the answer of
    // `input_from_event`.
    ASSERT_TRUE(event) << text;
    // The 3 comes back as the display of the pointer case.
    EXPECT_EQ(input_from_event(*event, 3), input) << text;
  }
}

// Strict records refuse missing, unknown and repeated fields. Numbers must be whole and fit their
// type, so 65536 fails for a place and 256 for a button, and a 1 does not stand for true.
TEST(InputEvent, refuses_everything_else) {
  for (const char* text : {
           R"({"kind":"key","usage":4})",
           R"({"kind":"key","usage":4,"down":true,"more":1})",
           R"({"kind":"key","usage":4,"usage":4,"down":true})",
           R"({"kind":"key","usage":4,"down":true,"kind":"key"})",
           R"({"kind":"key","usage":4,"down":1})",
           R"({"kind":"Key","usage":4,"down":true})",
           R"({"kind":"pointer","x":65536,"y":0})",
           R"({"kind":"pointer","x":-1,"y":0})",
           R"({"kind":"pointer","x":1.5,"y":0})",
           R"({"kind":"button","button":256,"down":true})",
           R"({"kind":"wheel","horizontal":-32769,"vertical":0})",
           R"({"kind":"decision","accept":true})",
           R"({"usage":4,"down":true})",
           R"({"kind":"release_all"}x)",
           R"("release_all")",
           "null",
           "",
       }) {
    EXPECT_FALSE(parse_input_event_text(text)) << text;
  }
}

}  // namespace
}  // namespace zelto::wire
