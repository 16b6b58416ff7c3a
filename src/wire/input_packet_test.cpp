/*
 * Pins the wire form of input events in three tables. The first pairs events with their exact
 * bytes and runs each both ways, encoding to that hex and decoding back to an equal event. The
 * other two hold refusals: events that the encoder must turn down, and byte strings that the
 * decoder must turn down even where their meaning could be guessed.
 */
#include "wire/input_packet.hpp"

#include <gtest/gtest.h>

#include <string>

#include "base/encoding.hpp"

namespace zelto::wire {
namespace {

Input text(std::string_view characters) {
  return input::Text{SecretText(characters)};
}

TEST(InputPacket, every_event_has_one_form) {
  // The first byte is the event's index, and numbers follow in their shortest form. 300 is 0x012c,
  // too large for one byte, so it becomes the marker fb and then 2c 01, low byte first. Wheel
  // steps are folded to unsigned first: -120 gives 2 * 120 - 1 = 239, which is ef. -126 gives 251,
  // the value of the marker itself, and so needs the long form fb fb 00.
  const std::pair<Input, std::string> cases[] = {
      {input::Pointer{1, 300, 40000}, "0001fb2c01fb409c"},
      {input::Wheel{0, -120}, "0200ef"},
      {input::Wheel{-126, 32767}, "02fbfb00fbfeff"},
      {input::Wheel{0, -32768}, "0200fbffff"},
      {input::Wheel{0, 0}, "020000"},
      {input::Key{4, true}, "030401"},
      {input::Key{231, false}, "03e700"},
      {text("h\xc3\xa9"), "040368c3a9"},
      {text(""), "0400"},
      {text(std::string(300, 'a')), "04fb2c01" + to_hex(as_bytes(std::string(300, 'a')))},
      {text(std::string(2048, 'a')), "04fb0008" + to_hex(as_bytes(std::string(2048, 'a')))},
      {input::ReleaseAll{}, "05"},
      {input::ButtonClick{1, true, 2}, "06010102"},
      {input::Button{3, false}, "010300"},
  };
  for (const auto& [event, hex] : cases) {
    const auto packet = encode_input_packet(event);
    // A refusal has to stop the test here, because the lines below dereference the packet.
    ASSERT_TRUE(packet) << hex;
    EXPECT_EQ(to_hex(*packet), hex);
    EXPECT_EQ(decode_input_packet(*packet), event) << hex;
  }
}

TEST(InputPacket, events_outside_the_rules_do_not_cross) {
  // Most of these values lie just past a limit, such as 2049 characters where 2048 still cross.
  // The last text is given its length, since the zero character would otherwise end it after "a".
  const Input cases[] = {
      input::Key{3, true},
      input::Key{232, true},
      input::Button{0, true},
      input::Button{6, true},
      input::ButtonClick{1, true, 0},
      input::ButtonClick{1, true, 4},
      input::ButtonClick{6, true, 1},
      text(std::string(2049, 'a')),
      text(std::string_view("a\0b", 3)),
  };
  for (const Input& event : cases) {
    EXPECT_TRUE(input_event_is_invalid(event)) << event.index();
    EXPECT_FALSE(encode_input_packet(event)) << event.index();
  }
}

TEST(InputPacket, refuses_everything_but_the_shortest_form_of_a_valid_event) {
  const std::pair<const char*, std::string> cases[] = {
      {"nothing", ""},
      {"unknown event", "07"},
      {"index behind a marker", "fb0500"},
      {"marker that no index takes", "fd"},
      {"byte behind the event", "0500"},
      {"cut short", "0304"},
      {"usage too small", "030301"},
      {"usage too large", "03e801"},
      {"neither true nor false", "030402"},
      {"small number written long", "03fb040001"},
      {"number written with four bytes", "03fc0400000001"},
      {"length written with eight bytes", "04fd010000000000000061"},
      {"length beyond the packet", "040561"},
      {"enormous length", "04fdffffffffffffffff61"},
      {"text that is no UTF-8", "0401ff"},
      {"zero character", "040100"},
      {"too long", "04fb0108" + to_hex(as_bytes(std::string(2049, 'a')))},
      {"oversized", std::string(2 * 4097, '0')},
  };
  for (const auto& [name, hex] : cases) EXPECT_FALSE(decode_input_packet(*from_hex(hex))) << name;
}

}  // namespace
}  // namespace zelto::wire
