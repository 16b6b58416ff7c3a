/*
 * Checks that cursor names survive the way to text and back, and that a pointer the seat cannot
 * report becomes the arrow.
 */
#include "media/cursor_kind.hpp"

#include <gtest/gtest.h>

#include "platform/scripted/scripted_seat.hpp"

namespace zelto::media {
namespace {

TEST(CursorKind, IsKnownByItsExactNameOnly) {
  // The loop covers the whole enumeration only while not_allowed is its last enumerator.
  for (int kind = 0; kind <= static_cast<int>(CursorKind::not_allowed); ++kind) {
    EXPECT_EQ(parse_cursor_kind(cursor_kind_name(CursorKind{kind})), CursorKind{kind});
  }
  EXPECT_EQ(parse_cursor_kind("resize_ew"), CursorKind::resize_ew);
  // Case, blanks and missing endings count: "resize" is refused although four names begin with it.
  for (const char* name : {"", "Arrow", " arrow", "arrow ", "resize"}) EXPECT_FALSE(parse_cursor_kind(name)) << name;
}

TEST(CursorKind, IsTheArrowWhenThePointerCannotBeSeen) {
  const auto seat = std::make_shared<platform::ScriptedSeat>();
  seat->with_script([](auto& script) { script.pointer = platform::PointerShape::wait; });
  EXPECT_EQ(current_cursor_kind(seat->displays()), CursorKind::wait);
  seat->with_script([](auto& script) { script.pointer = tl::unexpected(platform::Failure::access_lost()); });
  EXPECT_EQ(current_cursor_kind(seat->displays()), CursorKind::arrow);
}

}  // namespace
}  // namespace zelto::media
