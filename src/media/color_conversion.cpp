#include "media/color_conversion.hpp"

#include <algorithm>
#include <bit>
#include <cstring>

// The loops below are written for the vectoriser: arithmetic in the narrowest type that holds it, whole pixels read and
// written at once. Sanitized builds cannot vectorise them, which is no reason to fail.
#pragma clang diagnostic ignored "-Wpass-failed"

namespace zelto::media {
namespace {

static_assert(std::endian::native == std::endian::little, "pixels are read as words with blue in the lowest byte");

#define ZELTO_INLINE [[gnu::always_inline]] inline

template <class Word>
ZELTO_INLINE Word load(const std::uint8_t* from) {
  Word word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

template <YuvFormat format>
ZELTO_INLINE void luma_row(const std::uint8_t* __restrict bgra, std::size_t width, std::uint8_t* __restrict y) {
#pragma clang loop vectorize_width(32)
  for (std::size_t x = 0; x < width; ++x) {
    const auto pixel = load<std::uint32_t>(bgra + 4 * x);
    const std::uint16_t blue = pixel & 0xff, green = (pixel >> 8) & 0xff, red = (pixel >> 16) & 0xff;
    const std::uint16_t sum = 66 * red + 129 * green + 25 * blue + format.rounding;
    y[x] = static_cast<std::uint8_t>((sum >> 8) + 16);
  }
}

template <YuvFormat format>
ZELTO_INLINE void chroma_row(const std::uint8_t* __restrict upper, const std::uint8_t* __restrict lower,
                             std::size_t width, std::uint8_t* __restrict u, std::uint8_t* __restrict v) {
  constexpr std::uint64_t even_bytes = 0x00ff00ff00ff00ff;
#pragma clang loop vectorize_width(32)
  for (std::size_t x = 0; x < width / 2; ++x) {
    // Two pixels in each word: the sums of their blue and red, then of their green, in lanes of 16 bits.
    const auto above = load<std::uint64_t>(upper + 8 * x), below = load<std::uint64_t>(lower + 8 * x);
    const std::uint64_t blue_red = (above & even_bytes) + (below & even_bytes);
    const std::uint64_t greens = ((above >> 8) & even_bytes) + ((below >> 8) & even_bytes);
    const std::uint32_t blue_red_sum = static_cast<std::uint32_t>(blue_red) + (blue_red >> 32) + 0x00020002;
    const std::uint32_t green_sum = static_cast<std::uint32_t>(greens) + (greens >> 32) + 2;
    const std::int16_t blue = static_cast<std::uint16_t>(blue_red_sum) >> 2;
    const std::int16_t green = static_cast<std::uint16_t>(green_sum) >> 2;
    const std::int16_t red = blue_red_sum >> 18;
    const std::int16_t u_sum = 112 * blue - 74 * green - 38 * red + format.rounding;
    const std::int16_t v_sum = 112 * red - 94 * green - 18 * blue + format.rounding;
    u[format.chroma_step * x] = static_cast<std::uint8_t>((u_sum >> 8) + 128);
    v[format.chroma_step * x] = static_cast<std::uint8_t>((v_sum >> 8) + 128);
  }
}

template <YuvFormat format>
ZELTO_INLINE void rows_to_yuv(const std::uint8_t* upper, const std::uint8_t* lower, std::size_t width, std::size_t row,
                              const YuvPlanes<std::uint8_t>& to) {
  luma_row<format>(upper, width, to.y + row * to.luma_stride);
  luma_row<format>(lower, width, to.y + (row + 1) * to.luma_stride);
  chroma_row<format>(upper, lower, width, to.u + row / 2 * to.chroma_stride, to.v + row / 2 * to.chroma_stride);
}

template <class Left>
ZELTO_INLINE void boxes_to_pixels(const std::uint8_t* __restrict upper, const std::uint8_t* __restrict lower,
                                  Left left_of, std::size_t width, std::uint8_t* __restrict out) {
  constexpr std::uint64_t even_bytes = 0x00ff00ff00ff00ff;
#pragma clang loop vectorize_width(8)
  for (std::size_t x = 0; x < width; ++x) {
    const std::size_t left = 4 * left_of(x);
    const auto above = load<std::uint64_t>(upper + left), below = load<std::uint64_t>(lower + left);
    const std::uint64_t evens = (above & even_bytes) + (below & even_bytes);
    const std::uint64_t odds = ((above >> 8) & even_bytes) + ((below >> 8) & even_bytes);
    const std::uint32_t even_sum = static_cast<std::uint32_t>(evens) + static_cast<std::uint32_t>(evens >> 32);
    const std::uint32_t odd_sum = static_cast<std::uint32_t>(odds) + static_cast<std::uint32_t>(odds >> 32);
    const std::uint32_t pixel =
        ((even_sum + 0x00020002) >> 2 & 0x00ff00ff) | ((odd_sum + 0x00020002) << 6 & 0xff00ff00);
    std::memcpy(out + 4 * x, &pixel, 4);
  }
}

ZELTO_INLINE void scale_row(const std::uint8_t* upper, const std::uint8_t* lower, const std::uint32_t* lefts,
                            std::size_t width, std::uint8_t* out) {
  // The common case of half the size needs no table, and then the compiler loads whole vectors.
  if (width > 1 && lefts[width - 1] == 2 * (width - 1)) {
    boxes_to_pixels(upper, lower, [](std::size_t x) { return 2 * x; }, width, out);
  } else {
    boxes_to_pixels(upper, lower, [lefts](std::size_t x) { return std::size_t{lefts[x]}; }, width, out);
  }
}

ZELTO_INLINE std::uint32_t to_byte(int value) {
  return static_cast<std::uint32_t>(std::clamp(value, 0, 255));
}

template <YuvFormat format>
ZELTO_INLINE void row_to_bgra(const std::uint8_t* __restrict y, const std::uint8_t* __restrict u,
                              const std::uint8_t* __restrict v, std::size_t width, std::uint8_t* __restrict bgra) {
  constexpr int half = 1 << (format.shift - 1);
  const auto pixel = [](int luma, int u_sample, int v_sample) {
    const int grey = format.luma * (std::max(luma, 16) - 16) + half;
    const int from_u = u_sample - 128, from_v = v_sample - 128;
    const int blue = grey + format.u_in_blue * from_u;
    const int green = grey - format.u_in_green * from_u - format.v_in_green * from_v;
    const int red = grey + format.v_in_red * from_v;
    return to_byte(blue >> format.shift) | to_byte(green >> format.shift) << 8 | to_byte(red >> format.shift) << 16 |
           0xff000000;
  };
#pragma clang loop vectorize_width(8)
  for (std::size_t x = 0; x < width / 2; ++x) {
    const int from_u = u[format.chroma_step * x], from_v = v[format.chroma_step * x];
    const std::uint32_t left = pixel(y[2 * x], from_u, from_v), right = pixel(y[2 * x + 1], from_u, from_v);
    std::memcpy(bgra + 8 * x, &left, 4);
    std::memcpy(bgra + 8 * x + 4, &right, 4);
  }
  if (width % 2 != 0) {
    const std::size_t last = format.chroma_step * ((width - 1) / 2);
    const std::uint32_t right = pixel(y[width - 1], u[last], v[last]);
    std::memcpy(bgra + 4 * (width - 1), &right, 4);
  }
}

template <YuvFormat format>
ZELTO_INLINE void picture_to_bgra(const YuvPlanes<const std::uint8_t>& from, std::size_t width, std::size_t height,
                                  std::uint8_t* bgra) {
  for (std::size_t row = 0; row < height; ++row) {
    const std::size_t chroma = row / 2 * from.chroma_stride;
    row_to_bgra<format>(from.y + row * from.luma_stride, from.u + chroma, from.v + chroma, width,
                        bgra + row * 4 * width);
  }
}

/// Runs a loop compiled for this processor's widest vectors: every x86-64 has those of 16 bytes, most have 32.
#if defined(__x86_64__)
template <auto loop, class... Arguments>
[[gnu::target("avx2")]] void run_wide(const Arguments&... arguments) {
  loop(arguments...);
}
#endif

template <auto loop, class... Arguments>
void run(const Arguments&... arguments) {
#if defined(__x86_64__)
  static const bool wide = __builtin_cpu_supports("avx2");
  if (wide) return run_wide<loop>(arguments...);
#endif
  loop(arguments...);
}

}  // namespace

void mean_of_boxes(const std::uint8_t* upper, const std::uint8_t* lower, std::span<const std::uint32_t> lefts,
                   std::uint8_t* out) {
  run<scale_row>(upper, lower, lefts.data(), lefts.size(), out);
}

template <YuvFormat format>
void bgra_rows_to_yuv(const std::uint8_t* upper, const std::uint8_t* lower, std::size_t width, std::size_t row,
                      const YuvPlanes<std::uint8_t>& to) {
  run<rows_to_yuv<format>>(upper, lower, width, row, to);
}

template <YuvFormat format>
void yuv_to_bgra(const YuvPlanes<const std::uint8_t>& from, std::size_t width, std::size_t height, std::uint8_t* bgra) {
  run<picture_to_bgra<format>>(from, width, height, bgra);
}

template void bgra_rows_to_yuv<i420>(const std::uint8_t*, const std::uint8_t*, std::size_t, std::size_t,
                                     const YuvPlanes<std::uint8_t>&);
template void bgra_rows_to_yuv<nv12>(const std::uint8_t*, const std::uint8_t*, std::size_t, std::size_t,
                                     const YuvPlanes<std::uint8_t>&);
template void yuv_to_bgra<i420>(const YuvPlanes<const std::uint8_t>&, std::size_t, std::size_t, std::uint8_t*);
template void yuv_to_bgra<nv12>(const YuvPlanes<const std::uint8_t>&, std::size_t, std::size_t, std::uint8_t*);

}  // namespace zelto::media
