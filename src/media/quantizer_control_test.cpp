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

TEST(QuantizerControl, keeps_text_sharp_on_a_fast_line_and_makes_a_film_coarser_at_once) {
  using Control = QuantizerControl;
  constexpr std::uint32_t bit_rate = 12'000'000;  // 25 kB for each picture
  Control control;
  std::uint64_t now = 0;
  const auto after = [&](int pictures, std::size_t bytes) {
    int quantizer = 0;
    for (int i = 0; i < pictures; ++i) {
      now += second / 60;
      quantizer = control.for_sharp_picture(now, bit_rate);
      control.on_picture(bytes);
    }
    return quantizer;
  };
  const int keyframe = Control::for_sharp_keyframe(bit_rate, 1920 * 1080);
  EXPECT_LT(keyframe, Control::for_sharp_keyframe(bit_rate / 3, 1920 * 1080));
  control.on_sharp_keyframe(now, keyframe, 240'000, bit_rate);
  EXPECT_LE(after(1, 15'000), keyframe - 6);
  EXPECT_EQ(after(60, 15'000), Control::sharp);
  after(1, 150'000);
  EXPECT_GE(after(1, 25'000), Control::sharp + 6);
  EXPECT_EQ(after(120, 40'000), Control::coarsest_lasting);
  EXPECT_EQ(after(60, 10'000), Control::sharp);
}

}  // namespace
}  // namespace zelto::media
