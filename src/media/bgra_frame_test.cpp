#include "media/bgra_frame.hpp"

#include <gtest/gtest.h>

namespace zelto::media {
namespace {

TEST(BgraFrame, TakesOnlyPixelsThatFitTheMeasures) {
  struct Case {
    const char* name;
    std::uint64_t width, height, stride, size;
    bool accepted;
  };
  const Case cases[] = {
      {"packed rows", 3, 2, 12, 24, true},
      {"padded rows", 3, 2, 16, 32, true},
      {"largest", 8192, 8192, 32768, 0x10000000, true},
      {"too many bytes", 8192, 8192, 32772, 0x10008000, false},
      {"too wide", 8193, 1, 32772, 32772, false},
      {"no rows", 4, 0, 16, 0, false},
      {"no columns", 0, 4, 16, 64, false},
      {"rows overlap", 4, 2, 15, 30, false},
      {"one byte short", 4, 2, 16, 31, false},
      {"one byte more", 4, 2, 16, 33, false},
      {"overflowing product", 1, 2, 0x8000000000000000, 0, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Pixels pixels;
    pixels.resize(c.size);
    const auto frame = new_bgra_frame(c.width, c.height, c.stride, std::move(pixels));
    EXPECT_EQ(frame.has_value(), c.accepted);
    if (frame) EXPECT_EQ(frame->pixels.size(), c.size);
  }
}

}  // namespace
}  // namespace zelto::media
