#include "media/picture_copy.hpp"

#include <algorithm>
#include <cstring>
#include <vector>

namespace zelto::media {
namespace {

constexpr std::uint32_t opaque = 0xFF000000;  // the fourth byte of a pixel

std::uint32_t load_pixel(const std::uint8_t* from) {
  std::uint32_t pixel;
  std::memcpy(&pixel, from, sizeof(pixel));
  return pixel;
}

void store_pixel(std::uint8_t* to, std::uint32_t pixel) {
  std::memcpy(to, &pixel, sizeof(pixel));
}

}  // namespace

Pixels copy_picture(const PictureView& picture, Pixels copy) {
  copy.resize(4 * picture.width * picture.height);
  for (std::size_t y = 0; y < picture.height; ++y) {
    const std::uint8_t* const from = picture.data + y * picture.pitch;
    std::uint8_t* const to = copy.data() + y * 4 * picture.width;
    for (std::size_t x = 0; x < picture.width; ++x) store_pixel(to + 4 * x, load_pixel(from + 4 * x) | opaque);
  }
  return copy;
}

Pixels copy_reduced(const PictureView& picture, std::size_t factor) {
  const std::size_t width = (picture.width + factor - 1) / factor;
  const std::size_t height = (picture.height + factor - 1) / factor;
  Pixels copy;
  copy.resize(4 * width * height);
  std::vector<std::uint32_t> column_sums(4 * picture.width);
  for (std::size_t y = 0; y < height; ++y) {
    const std::size_t first_row = y * factor;
    const std::size_t rows = std::min(factor, picture.height - first_row);
    std::ranges::fill(column_sums, 0);
    for (std::size_t row = first_row; row < first_row + rows; ++row) {
      const std::uint8_t* const from = picture.data + row * picture.pitch;
      for (std::size_t i = 0; i < column_sums.size(); ++i) column_sums[i] += from[i];
    }
    std::uint8_t* to = copy.data() + y * 4 * width;
    for (std::size_t x = 0; x < width; ++x, to += 4) {
      const std::size_t first_column = x * factor;
      const std::size_t columns = std::min(factor, picture.width - first_column);
      for (std::size_t channel = 0; channel < 3; ++channel) {
        std::uint32_t sum = 0;
        for (std::size_t i = 0; i < columns; ++i) sum += column_sums[4 * (first_column + i) + channel];
        to[channel] = static_cast<std::uint8_t>(sum / (rows * columns));
      }
      to[3] = 255;
    }
  }
  return copy;
}

Pixels rotate_picture(const Pixels& pixels, std::size_t width, std::size_t height, unsigned quarters) {
  Pixels turned;
  turned.resize(pixels.size());
  for (std::size_t y = 0; y < height; ++y) {
    for (std::size_t x = 0; x < width; ++x) {
      std::size_t place = 0;
      if (quarters == 1) place = x * height + (height - 1 - y);
      if (quarters == 2) place = (height - 1 - y) * width + (width - 1 - x);
      if (quarters == 3) place = (width - 1 - x) * height + y;
      store_pixel(turned.data() + 4 * place, load_pixel(pixels.data() + 4 * (y * width + x)));
    }
  }
  return turned;
}

bool shows_something(const Pixels& pixels) {
  for (std::size_t i = 0; i + 4 <= pixels.size(); i += 4) {
    if ((load_pixel(pixels.data() + i) & ~opaque) != 0) return true;
  }
  return false;
}

}  // namespace zelto::media
