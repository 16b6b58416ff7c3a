#include <gtest/gtest.h>

#include "media/color_picture.hpp"
#include "media/encoder_pictures_test.hpp"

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

/// Every sample, so that pictures can be compared.
Bytes samples(YuvPicture<i420>& picture) {
  return {picture.bytes().begin(), picture.bytes().end()};
}

TEST(YuvPicture, ScalesByTheMeanOfTwoByTwoPixels) {
  const std::pair<std::size_t, std::size_t> sizes[] = {{64, 32}, {65, 33}, {33, 17}, {32, 17}, {31, 15},
                                                       {16, 9},  {5, 40},  {1, 1},   {199, 3}};
  for (const auto& [width, height] : sizes) {
    SCOPED_TRACE(fmt::format("from {}x{}", width, height));
    const auto frame = test_pictures::video(width, height, 3);
    const auto scaled = test_pictures::draw(32, 16, [&](std::size_t x, std::size_t y) -> Bgr {
      const std::size_t left = x * width / 32, top = y * height / 16;
      const std::size_t right = std::min(left + 1, width - 1), bottom = std::min(top + 1, height - 1);
      const auto mean = [&](std::size_t channel) {
        int sum = 2;
        for (const std::size_t row : {top, bottom}) {
          for (const std::size_t column : {left, right})
            sum += frame->pixels[row * frame->stride + 4 * column + channel];
        }
        return sum / 4;
      };
      return {mean(0), mean(1), mean(2)};
    });
    YuvPicture<i420> picture(32, 16), expected(32, 16);
    picture.draw(*frame, {0, height});
    expected.draw(*scaled, {0, 16});
    EXPECT_EQ(samples(picture), samples(expected));
  }
}

TEST(YuvPicture, ScalesOnlyWhatDependsOnChangedRows) {
  const auto before = test_pictures::video(100, 90, 1);
  const auto after = test_pictures::video(100, 90, 2);
  const std::pair<std::size_t, std::size_t> pictures[] = {{50, 46}, {100, 44}, {200, 180}, {98, 90}};
  for (const auto& [width, height] : pictures) {
    for (const RowRange changed : {RowRange{0, 1}, RowRange{31, 32}, RowRange{40, 61}, RowRange{89, 90}}) {
      SCOPED_TRACE(fmt::format("{}x{}, rows {} to {}", width, height, changed.begin, changed.end));
      auto mixed = test_pictures::draw(100, 90, [&](std::size_t x, std::size_t y) -> Bgr {
        const BgraFrame& from = y >= changed.begin && y < changed.end ? *after : *before;
        const std::uint8_t* const pixel = &from.pixels[y * from.stride + 4 * x];
        return {pixel[0], pixel[1], pixel[2]};
      });
      YuvPicture<i420> whole(width, height), updated(width, height), untouched(width, height);
      whole.draw(*mixed, {0, 90});
      updated.draw(*before, {0, 90});
      updated.draw(*mixed, changed);
      EXPECT_EQ(samples(updated), samples(whole));

      untouched.draw(*before, {0, 90});
      const Bytes kept = samples(untouched);
      untouched.draw(*after, changed);
      const Bytes partly = samples(untouched);
      const auto rows_of_luma = [&](const Bytes& all) {
        std::size_t rows = 0;
        for (std::size_t y = 0; y < height; ++y) {
          rows += !std::equal(&all[y * width], &all[y * width] + width, &kept[y * width]);
        }
        return rows;
      };
      EXPECT_LE(rows_of_luma(partly), (changed.end - changed.begin + 1) * height / 90 + 4);
    }
  }
}

}  // namespace
}  // namespace zelto::media
