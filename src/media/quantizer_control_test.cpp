#include "media/quantizer_control.hpp"

#include <gtest/gtest.h>

namespace zelto::media {
namespace {

constexpr std::uint64_t second = 1'000'000;  // microseconds

TEST(QuantizerControl, makes_keyframes_small_enough) {
  using Control = QuantizerControl;
  const struct {
    std::size_t bytes, most_bytes;
    int least, most;
  } cases[] = {{100'000, 100'000, Control::for_keyframe, Control::for_keyframe},
               {110'000, 100'000, Control::for_keyframe + 1, 40},
               {150'000, 50'000, 46, 50},
               {150'000, 1'000, Control::coarsest, Control::coarsest}};
  for (const auto& [bytes, most_bytes, least, most] : cases) {
    const int quantizer = Control::for_smaller_keyframe(Control::for_keyframe, bytes, most_bytes);
    EXPECT_GE(quantizer, least) << most_bytes;
    EXPECT_LE(quantizer, most) << most_bytes;
  }
}

TEST(QuantizerControl, gets_finer_step_by_step_and_then_keeps_the_bit_rate) {
  QuantizerControl control;
  std::uint64_t now = 0;
  /// The quantizer after pictures of this size, 20 a second.
  const auto after = [&](std::uint64_t time, std::size_t bytes) {
    int quantizer = 0;
    for (const std::uint64_t end = now + time; now < end;) {
      now += second / 20;
      quantizer = control.for_picture(now, 800'000);
      control.on_picture(bytes);
    }
    return quantizer;
  };
  control.on_keyframe(now, QuantizerControl::coarsest);
  EXPECT_EQ(after(second / 2, 6'000), QuantizerControl::coarsest) << "the keyframe needs its time on the line";
  EXPECT_EQ(after(second / 2, 6'000), QuantizerControl::coarsest - 5);
  EXPECT_EQ(after(2 * second, 6'000), QuantizerControl::coarsest_lasting);
  EXPECT_EQ(after(5 * second, 1'000), QuantizerControl::finest);
  EXPECT_EQ(after(5 * second, 10'000), QuantizerControl::coarsest_lasting);
}

}  // namespace
}  // namespace zelto::media
