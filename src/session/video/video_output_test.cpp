#include "session/video/video_output.hpp"

#include <gtest/gtest.h>

#include "base/error.hpp"

namespace zelto::session {
namespace {

using media::BgraFrame;
using media::Pixels;

std::string failure_of(const BgraFrame& picture, std::uint64_t sequence = 1) {
  try {
    build_raw_frame_record({}, sequence, 0, picture);
    return {};
  } catch (const EngineError& failure) {
    return failure.what();
  }
}

TEST(PictureRecord, holds_rows_without_gaps_in_the_order_of_the_screen) {
  const std::uint8_t b = 10, g = 20, r = 30, gap = 99;
  const BgraFrame picture{.pixels = {b, g, r, 0, 1, 2, 3, 4, gap, gap, 5, 6, 7, 8, b, g, r, 0},
                          .captured_at = {},
                          .width = 2,
                          .height = 2,
                          .stride = 10};
  const VideoOutput output = build_raw_frame_record({}, 1, 0, picture);
  const Bytes rows(output.record.data() + 32, output.record.data() + output.record.size());
  EXPECT_EQ(rows, (Bytes{r, g, b, 255, 3, 2, 1, 255, 7, 6, 5, 255, r, g, b, 255}));
}

TEST(PictureRecord, is_refused_beyond_its_bounds) {
  constexpr const char* out_of_bounds = "Decoded video exceeds its negotiated bounds";
  constexpr const char* incomplete = "Decoded video row is incomplete";
  const struct {
    std::uint64_t width, height, stride;
    std::size_t bytes;
    const char* expected;
  } cases[] = {
      {1, 2, 4, 8, out_of_bounds},
      {8193, 2, 32772, 65544, out_of_bounds},
      {4321, 4321, 0, 0, out_of_bounds},
      {7681, 4320, 0, 0, out_of_bounds},
      {~0ull, ~0ull, 0, 0, out_of_bounds},
      {2, 2, 8, 134'217'729, out_of_bounds},
      {7680, 4320, 0, 0, incomplete},
      {2, 2, 7, 16, incomplete},
      {2, 2, 8, 15, incomplete},
      {2, 3, 9, 25, incomplete},
      {2, 3, 9, 26, ""},
  };
  for (const auto& [width, height, stride, bytes, expected] : cases) {
    const BgraFrame picture{
        .pixels = Pixels(bytes), .captured_at = {}, .width = width, .height = height, .stride = stride};
    EXPECT_EQ(failure_of(picture), expected) << width << " x " << height << ", " << bytes;
  }
  EXPECT_EQ(failure_of({.pixels = Pixels(16), .captured_at = {}, .width = 2, .height = 2, .stride = 8}, 0),
            out_of_bounds);
}

TEST(PacketRecord, is_refused_beyond_its_bounds) {
  const auto build = [](std::size_t bytes, std::uint64_t sequence) {
    return build_h264_packet_record({}, sequence, 0, Bytes(bytes), false).record.size();
  };
  EXPECT_EQ(build(4'194'304, 1), 4'194'336u);
  for (const auto& [bytes, sequence] : {std::pair(0, 1), {4'194'305, 1}, {1, 0}}) {
    EXPECT_THROW(build(static_cast<std::size_t>(bytes), static_cast<std::uint64_t>(sequence)), EngineError) << bytes;
  }
}

}  // namespace
}  // namespace zelto::session
