#include "media/png.hpp"

#include <gtest/gtest.h>
#include <png.h>

namespace zelto::media {
namespace {

TEST(Png, HoldsThePictureWithoutItsSpareBytes) {
  // Two pixels in each row, and four bytes that belong to none.
  const Pixels pixels = {1, 2, 3, 255, 4, 5, 6, 255, 99, 99, 99, 99, 7, 8, 9, 255, 10, 11, 12, 255, 99, 99, 99, 99};
  const SecretBytes file = png_of(new_bgra_frame(2, 2, 12, pixels).value());
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  ASSERT_NE(png_image_begin_read_from_memory(&image, file.data(), file.size()), 0);
  ASSERT_EQ(std::tuple(image.width, image.height), std::tuple(2u, 2u));
  image.format = PNG_FORMAT_RGB;
  Bytes read(12);
  ASSERT_NE(png_image_finish_read(&image, nullptr, read.data(), 0, nullptr), 0);
  EXPECT_EQ(read, (Bytes{3, 2, 1, 6, 5, 4, 9, 8, 7, 12, 11, 10}));
}

}  // namespace
}  // namespace zelto::media
