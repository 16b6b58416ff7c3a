#include "media/color_picture.hpp"

#include <algorithm>
#include <vector>

namespace zelto::media {
namespace {

/// The source positions whose mean makes a pixel of the scaled picture.
struct SourcePair {
  std::size_t first;
  std::size_t second;
};

SourcePair source_pair(std::size_t position, std::size_t length, std::size_t source_length) {
  const std::size_t first = std::min(position * source_length / length, source_length - 1);
  return {first, std::min(first + 1, source_length - 1)};
}

/// Each pixel is the rounded mean of a box of two by two source pixels.
void sample_bgra_box(const BgraFrame& frame, SourcePair rows, const std::vector<SourcePair>& columns,
                     std::uint8_t* out) {
  const std::uint8_t* const upper = frame.pixels.data() + rows.first * frame.stride;
  const std::uint8_t* const lower = frame.pixels.data() + rows.second * frame.stride;
  for (const auto& [left, right] : columns) {
    for (std::size_t channel = 0; channel < 4; ++channel) {
      const int sum = upper[4 * left + channel] + upper[4 * right + channel] + lower[4 * left + channel] +
                      lower[4 * right + channel];
      *out++ = static_cast<std::uint8_t>((sum + 2) >> 2);
    }
  }
}

}  // namespace

template <YuvFormat format>
YuvPicture<format>::YuvPicture(std::size_t width, std::size_t height) : width_(width), height_(height) {
  samples_.resize(width * height * 3 / 2);
}

template <YuvFormat format>
YuvPlanes<std::uint8_t> YuvPicture<format>::planes() {
  std::uint8_t* const y = samples_.data();
  std::uint8_t* const u = y + width_ * height_;
  std::uint8_t* const v = format.chroma_step == 1 ? u + width_ * height_ / 4 : u + 1;
  return {y, u, v, width_, width_ / 2 * format.chroma_step};
}

template <YuvFormat format>
void YuvPicture<format>::draw(const BgraFrame& frame, RowRange changed) {
  if (changed.empty()) return;
  if (frame.width != width_ || frame.height != height_) return draw_scaled(frame);
  for (std::size_t row = changed.begin / 2 * 2; row < changed.end; row += 2) {
    const std::uint8_t* const upper = frame.pixels.data() + row * frame.stride;
    bgra_rows_to_yuv<format>(upper, upper + frame.stride, width_, row, planes());
  }
}

template <YuvFormat format>
void YuvPicture<format>::draw_scaled(const BgraFrame& frame) {
  std::vector<SourcePair> columns;
  for (std::size_t x = 0; x < width_; ++x) columns.push_back(source_pair(x, width_, frame.width));
  Pixels rows;
  rows.resize(2 * 4 * width_);
  std::uint8_t* const upper = rows.data();
  std::uint8_t* const lower = upper + 4 * width_;
  for (std::size_t row = 0; row < height_; row += 2) {
    sample_bgra_box(frame, source_pair(row, height_, frame.height), columns, upper);
    sample_bgra_box(frame, source_pair(row + 1, height_, frame.height), columns, lower);
    bgra_rows_to_yuv<format>(upper, lower, width_, row, planes());
  }
}

template class YuvPicture<i420>;
template class YuvPicture<nv12>;

}  // namespace zelto::media
