/*
 * Computes the peak signal-to-noise ratio between a received picture and the screen. Each screen
 * pixel is compared with a value blended from the four nearest pixels of the picture, so the two
 * may differ in size. The squared differences of the first three bytes of each pixel are averaged
 * and turned into decibels.
 */
#include "screen_link/likeness.hpp"

#include <algorithm>
#include <cmath>
#include <fstream>

#include "base/error.hpp"

namespace zelto::screen_link {
namespace {

/// Where a pixel of the screen lies in a row or column of the other picture: between two pixels.
struct Place {
  // Pixel centres are matched, not corners. From 1280 to 1920 pixels, place 1 gives 1.5 * 1280 /
  // 1920 - 0.5 = 0.5, halfway between pixels 0 and 1; place 0 would give -0.17 and is clamped to
  // 0.
  Place(std::size_t at, std::size_t screen, std::size_t picture) {
    const double exact = (static_cast<double>(at) + 0.5) * static_cast<double>(picture) / static_cast<double>(screen);
    const double clamped = std::clamp(exact - 0.5, 0.0, static_cast<double>(picture - 1));
    first = static_cast<std::size_t>(clamped);
    second = std::min(first + 1, picture - 1);
    share = clamped - static_cast<double>(first);
  }
  double between(double a, double b) const { return a + share * (b - a); }

  std::size_t first;
  std::size_t second;
  double share;  // of the second
};

}  // namespace

double likeness(const Sample& seen, const media::BgraFrame& screen) {
  std::ifstream in(seen.file, std::ios::binary);
  media::Pixels pixels(4 * seen.width * seen.height);
  // A file shorter than four bytes a pixel sets the fail bit, so the check below catches it.
  in.read(reinterpret_cast<char*>(pixels.data()), static_cast<std::streamsize>(pixels.size()));
  require(in.good(), "A received picture cannot be read");

  double squares = 0;
  for (std::size_t y = 0; y < screen.height; ++y) {
    const Place row(y, screen.height, seen.height);
    for (std::size_t x = 0; x < screen.width; ++x) {
      const Place column(x, screen.width, seen.width);
      for (std::size_t color = 0; color < 3; ++color) {
        const auto at = [&](std::size_t i, std::size_t j) -> double {
          return pixels[4 * (i * seen.width + j) + color];
        };
        const double value = row.between(column.between(at(row.first, column.first), at(row.first, column.second)),
                                         column.between(at(row.second, column.first), at(row.second, column.second)));
        const double difference = value - screen.pixels[y * screen.stride + 4 * x + color];
        squares += difference * difference;
      }
    }
  }
  const double mean = squares / (3.0 * static_cast<double>(screen.width * screen.height));
  // Equal pictures would divide by zero, so they count as 99. A mean squared error of 65.025 gives
  // 30 dB.
  return mean == 0 ? 99 : 10 * std::log10(255.0 * 255.0 / mean);
}

}  // namespace zelto::screen_link
