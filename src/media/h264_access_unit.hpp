#pragma once

#include <cstddef>
#include <optional>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::media {

constexpr std::size_t max_h264_unit_bytes = 8'388'608;

/// One encoded picture that passed the validator, as recordings store it: every NAL unit behind its length.
struct H264AccessUnit {
  SecretBytes avcc;  // 4 bytes of length, then the NAL unit; parameter sets are left out
  BytesView sps;     // point into the bytes that were validated; empty when the unit carries none
  BytesView pps;
  bool keyframe = false;

  /// Whether decoding can start here without anything that was sent before.
  bool starts_stream() const { return keyframe && !sps.empty() && !pps.empty(); }
};

/// The one gate for H.264 from encoders and peers: nothing when the unit is malformed or oversized.
std::optional<H264AccessUnit> h264_annexb_to_avcc(BytesView annexb);

}  // namespace zelto::media
