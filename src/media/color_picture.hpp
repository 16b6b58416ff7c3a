#pragma once

#include "media/bgra_frame.hpp"
#include "media/change_detector.hpp"
#include "media/color_conversion.hpp"

namespace zelto::media {

/// An encoder's own picture of the screen. It stays from one frame to the next, so only changed rows are converted.
template <YuvFormat format>
class YuvPicture {
public:
  /// Both sides are even.
  YuvPicture(std::size_t width, std::size_t height);

  /// Takes over the changed rows. A frame of another size is scaled. The first frame of each size is drawn as a whole.
  void draw(const BgraFrame& frame, RowRange changed);

  BytesView bytes() const { return samples_; }
  YuvPlanes<std::uint8_t> planes();

private:
  void draw_scaled(const BgraFrame& frame, RowRange changed);

  std::size_t width_;
  std::size_t height_;
  Pixels samples_;
};

}  // namespace zelto::media
