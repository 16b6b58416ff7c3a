#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.hpp"

namespace zelto::media {

/// What a Baseline sequence parameter set says about the size of its pictures.
struct H264Sps {
  struct Size {
    std::uint64_t width;
    std::uint64_t height;
  };

  std::uint64_t width_in_mbs = 0;
  std::uint64_t height_in_map_units = 0;
  bool frame_mbs_only = false;
  std::uint64_t cropped_columns = 0;  // in pixels
  std::uint64_t cropped_rows = 0;

  /// Nothing when cropping leaves no picture.
  std::optional<Size> picture_size() const;
};

/// Reads the NAL unit with its header byte. Nothing when it is malformed or of another profile.
std::optional<H264Sps> read_baseline_sps(BytesView nal);

}  // namespace zelto::media
