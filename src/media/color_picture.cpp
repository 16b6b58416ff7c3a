#include "media/color_picture.hpp"

#include <algorithm>
#include <vector>

namespace zelto::media {
namespace {

/// Where on a side of the frame the box begins that makes a pixel of the scaled picture.
std::size_t box_start(std::size_t position, std::size_t length, std::size_t frame_length) {
  return position * frame_length / length;
}

/// Draws rows of a scaled picture, from two rows of the frame each.
class RowScaler {
public:
  RowScaler(const BgraFrame& frame, std::size_t width) : frame_(frame), width_(width) {
    for (std::size_t x = 0; x < width; ++x) {
      const std::size_t left = box_start(x, width, frame.width);
      if (left + 1 == frame.width) break;
      lefts_.push_back(static_cast<std::uint32_t>(left));
    }
  }

  /// Has the rows brought near while others are converted: a large frame lies far from the processor.
  void fetch_ahead(std::size_t top, std::size_t rows) const {
    const std::size_t end = std::min(top + rows, frame_.height) * frame_.stride;
    for (std::size_t i = top * frame_.stride; i < end; i += 64) __builtin_prefetch(frame_.pixels.data() + i);
  }

  void draw_row(std::size_t top, std::uint8_t* out) const {
    const std::uint8_t* const upper = frame_.pixels.data() + top * frame_.stride;
    const std::uint8_t* const lower = top + 1 < frame_.height ? upper + frame_.stride : upper;
    mean_of_boxes(upper, lower, lefts_, out);
    // What lies at the right edge has half a box.
    const std::size_t edge = 4 * (frame_.width - 1);
    for (std::size_t i = 4 * lefts_.size(); i < 4 * width_; ++i) {
      out[i] = static_cast<std::uint8_t>((upper[edge + i % 4] + lower[edge + i % 4] + 1) / 2);
    }
  }

private:
  const BgraFrame& frame_;
  const std::size_t width_;
  std::vector<std::uint32_t> lefts_;
};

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
  if (frame.width != width_ || frame.height != height_) return draw_scaled(frame, changed);
  for (std::size_t row = changed.begin / 2 * 2; row < changed.end; row += 2) {
    const std::uint8_t* const upper = frame.pixels.data() + row * frame.stride;
    bgra_rows_to_yuv<format>(upper, upper + frame.stride, width_, row, planes());
  }
}

template <YuvFormat format>
void YuvPicture<format>::draw_scaled(const BgraFrame& frame, RowRange changed) {
  const RowScaler scaler(frame, width_);
  Pixels rows;
  rows.resize(2 * 4 * width_);
  std::uint8_t* const upper = rows.data();
  std::uint8_t* const lower = upper + 4 * width_;
  for (std::size_t row = 0; row < height_; row += 2) {
    const std::size_t top = box_start(row, height_, frame.height);
    const std::size_t next_top = box_start(row + 1, height_, frame.height);
    if (next_top + 1 < changed.begin) continue;
    if (top >= changed.end) break;
    scaler.draw_row(top, upper);
    scaler.draw_row(next_top, lower);
    scaler.fetch_ahead(next_top + 2, 4);
    bgra_rows_to_yuv<format>(upper, lower, width_, row, planes());
  }
}

template class YuvPicture<i420>;
template class YuvPicture<nv12>;

}  // namespace zelto::media
