#include <gtest/gtest.h>

#include "media/color_picture.hpp"
#include "media/encoder_test_pictures.hpp"

namespace zelto::media {
namespace {

using test_pictures::Bgr;

template <class Format>
class Color : public testing::Test {};

struct Planar {
  static constexpr YuvFormat format = i420;
};
struct Alternating {
  static constexpr YuvFormat format = nv12;
};
using Formats = testing::Types<Planar, Alternating>;
TYPED_TEST_SUITE(Color, Formats);

TYPED_TEST(Color, FollowsTheBroadcastMatrix) {
  struct Case {
    const char* name;
    Bgr color;
    int y, u, v;
  };
  const Case cases[] = {
      {"black", {0, 0, 0}, 16, 128, 128},  {"white", {255, 255, 255}, 235, 128, 128}, {"red", {0, 0, 255}, 81, 90, 240},
      {"green", {0, 255, 0}, 145, 54, 34}, {"blue", {255, 0, 0}, 41, 240, 110},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    YuvPicture<TypeParam::format> picture(70, 4);
    picture.draw(*test_pictures::draw(70, 4, [&](auto, auto) { return c.color; }), {0, 4});
    const auto planes = picture.planes();
    const std::size_t last_pair = 34 * TypeParam::format.chroma_step + planes.chroma_stride;
    EXPECT_NEAR(c.y, planes.y[3 * 70 + 69], 1);
    EXPECT_NEAR(c.u, planes.u[last_pair], 1);
    EXPECT_NEAR(c.v, planes.v[last_pair], 1);
  }
}

TYPED_TEST(Color, ComesBackAsItWas) {
  // Every pair of pixels has one colour, as the format can keep it.
  const auto frame = test_pictures::draw(198, 50, [](std::size_t x, std::size_t y) -> Bgr {
    const int mix = static_cast<int>((x / 2 * 37 + y / 2 * 91) % 256);
    return {mix, 255 - mix, static_cast<int>(y / 2 * 10)};
  });
  YuvPicture<TypeParam::format> picture(198, 50);
  picture.draw(*frame, {0, 50});
  const auto from = picture.planes();
  for (const std::size_t width : {198, 197}) {
    Pixels pixels(4 * width * 50);
    yuv_to_bgra<TypeParam::format>({from.y, from.u, from.v, from.luma_stride, from.chroma_stride}, width, 50,
                                   pixels.data());
    for (std::size_t i = 0; i < pixels.size(); ++i) {
      const std::size_t row = i / (4 * width), byte = i % (4 * width);
      ASSERT_NEAR(frame->pixels[row * frame->stride + byte], pixels[i], 4) << row << " " << byte;
    }
  }
}

TEST(YuvPicture, ConvertsOnlyTheRowsThatChanged) {
  const auto white = test_pictures::draw(16, 8, [](auto, auto) { return Bgr{255, 255, 255}; });
  const auto black = test_pictures::draw(16, 8, [](auto, auto) { return Bgr{0, 0, 0}; });
  YuvPicture<i420> picture(16, 8);
  picture.draw(*white, {0, 8});
  picture.draw(*black, {3, 5});
  const std::uint8_t* const y = picture.planes().y;
  const std::vector<int> first_column = {y[0], y[16], y[32], y[48], y[64], y[80], y[96], y[112]};
  EXPECT_EQ((std::vector<int>{235, 235, 16, 16, 16, 16, 235, 235}), first_column);
}

}  // namespace
}  // namespace zelto::media
