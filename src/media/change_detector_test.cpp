#include "media/change_detector.hpp"

#include <gtest/gtest.h>

namespace zelto::media {
namespace {

SharedFrame frame(std::size_t width, std::size_t height, std::size_t row_gap, std::uint8_t gap_byte,
                  std::vector<std::size_t> changed_bytes = {}) {
  const std::size_t row = 4 * width, stride = row + row_gap;
  Pixels pixels(stride * height, gap_byte);
  for (std::size_t y = 0; y < height; ++y) std::fill_n(pixels.begin() + static_cast<long>(y * stride), row, 7);
  for (const std::size_t byte : changed_bytes) pixels[byte / row * stride + byte % row] = 8;
  return std::make_shared<const BgraFrame>(*new_bgra_frame(width, height, stride, std::move(pixels)));
}

TEST(DamageTracker, FindsTheRowsThatChanged) {
  struct Case {
    const char* name;
    SharedFrame next;
    RowRange changed;
  };
  const Case cases[] = {
      {"same pixels", frame(3, 5, 0, 0), {}},
      {"same pixels, other gaps between the rows", frame(3, 5, 8, 99), {}},
      {"one alpha byte in the last row", frame(3, 5, 0, 0, {59}), {4, 5}},
      {"first row", frame(3, 5, 4, 0, {0}), {0, 1}},
      {"two rows and what lies between", frame(3, 5, 0, 0, {12, 36}), {1, 4}},
      {"other height", frame(3, 4, 0, 0), {0, 4}},
      {"other width", frame(4, 5, 0, 0), {0, 5}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    DamageTracker tracker;
    EXPECT_EQ((RowRange{0, 5}), tracker.frame_changed_since_last(frame(3, 5, 0, 0)));
    EXPECT_EQ(c.changed, tracker.frame_changed_since_last(c.next));
    EXPECT_TRUE(tracker.frame_changed_since_last(c.next).empty());
  }
}

}  // namespace
}  // namespace zelto::media
