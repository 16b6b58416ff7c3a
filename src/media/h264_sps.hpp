#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.hpp"

namespace zelto::media {

/// What a sequence parameter set says about its pictures.
struct H264Sps {
  static constexpr std::uint8_t baseline = 66, main = 77, high = 100;

  struct Size {
    std::uint64_t width;
    std::uint64_t height;
  };

  std::uint8_t profile = 0;
  std::uint8_t chroma_format = 1;  // 0: without colors
  std::uint64_t width_in_mbs = 0;
  std::uint64_t height_in_map_units = 0;
  bool frame_mbs_only = false;
  std::uint64_t cropped_columns = 0;  // in pixels
  std::uint64_t cropped_rows = 0;

  /// Nothing when cropping leaves no picture.
  std::optional<Size> picture_size() const;
};

/// Reads the NAL unit with its header byte. Nothing when it is malformed or of none of these profiles.
std::optional<H264Sps> read_h264_sps(BytesView nal);

}  // namespace zelto::media
