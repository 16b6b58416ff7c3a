#pragma once

#include <cmath>
#include <cstdint>
#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "media/bgra_frame.hpp"

/// Pictures for tests and benchmarks: screens with text, and video.
namespace zelto::media::test_pictures {

struct Bgr {
  int blue, green, red;
};

inline SharedFrame draw(std::size_t width, std::size_t height,
                        const std::function<Bgr(std::size_t x, std::size_t y)>& pixel, std::size_t row_gap = 0) {
  const std::size_t stride = 4 * width + row_gap;
  Pixels pixels;
  pixels.resize(stride * height);
  for (std::size_t y = 0; y < height; ++y) {
    for (std::size_t x = 0; x < width; ++x) {
      const Bgr color = pixel(x, y);
      std::uint8_t* const at = pixels.data() + y * stride + 4 * x;
      at[0] = static_cast<std::uint8_t>(color.blue);
      at[1] = static_cast<std::uint8_t>(color.green);
      at[2] = static_cast<std::uint8_t>(color.red);
      at[3] = 255;
    }
  }
  return std::make_shared<const BgraFrame>(*new_bgra_frame(width, height, stride, std::move(pixels)));
}

/// Made-up letters, 8 by 16 pixels each, on a light ground.
inline Bgr letter_pixel(std::size_t x, std::size_t y) {
  const std::size_t letter = y / 16 * 977 + x / 8 + 1, dot_x = x % 8, dot_y = y % 16;
  const std::uint32_t shape = static_cast<std::uint32_t>(letter) * 2654435761u;
  const bool inside = dot_x > 0 && dot_x < 7 && dot_y > 2 && dot_y < 13 && shape % 6 != 0;
  const bool ink = inside && ((shape >> ((dot_x / 2 + dot_y / 2 * 3) % 29)) & 1) != 0;
  return ink ? Bgr{40, 30, 30} : Bgr{250, 248, 245};
}

/// A screen full of text, or with the first `letters` of it.
inline SharedFrame text(std::size_t width, std::size_t height, std::size_t scrolled_by = 0,
                        std::size_t letters = SIZE_MAX) {
  return draw(width, height, [=](std::size_t x, std::size_t y) {
    const std::size_t row = y + scrolled_by;
    return row / 16 * (width / 8) + x / 8 < letters ? letter_pixel(x, row) : Bgr{250, 248, 245};
  });
}

/// Colours that flow from one picture to the next, with a little noise as cameras have it.
inline SharedFrame video(std::size_t width, std::size_t height, std::size_t number) {
  std::minstd_rand random(static_cast<std::uint32_t>(number + 1));
  const double time = static_cast<double>(number) / 15;
  std::vector<double> across(width);
  for (std::size_t x = 0; x < width; ++x) across[x] = std::sin(static_cast<double>(x) / 37 + time);
  return draw(width, height, [&, time](std::size_t x, std::size_t y) -> Bgr {
    const double down = static_cast<double>(y) / 53 - time;
    const double wave = across[x] + std::sin(down) + across[(x + y) % width];
    const int grain = static_cast<int>(random() % 7);
    return {static_cast<int>(120 + 35 * wave) + grain, static_cast<int>(120 - 30 * wave) + grain,
            static_cast<int>(110 + 30 * across[(x * 2 + y) % width]) + grain};
  });
}

/// How alike two pictures of one size are, in decibels over blue, green and red; 99 when they are the same.
inline double psnr(const BgraFrame& a, const BgraFrame& b) {
  if (a.width != b.width || a.height != b.height) return 0;
  double squares = 0;
  for (std::size_t y = 0; y < a.height; ++y) {
    for (std::size_t x = 0; x < 4 * a.width; ++x) {
      if (x % 4 == 3) continue;
      const double difference = a.pixels[y * a.stride + x] - b.pixels[y * b.stride + x];
      squares += difference * difference;
    }
  }
  const double mean = squares / (3.0 * static_cast<double>(a.width * a.height));
  return mean == 0 ? 99 : 10 * std::log10(255.0 * 255.0 / mean);
}

}  // namespace zelto::media::test_pictures
