#pragma once

#include "platform/hardware_codecs.hpp"

namespace zelto::media {

using platform::EncoderSettings;

constexpr std::uint32_t min_adjustable_bit_rate = 100'000;
constexpr std::uint32_t max_bit_rate = 24'000'000;

/// What every encoder asks of the size and the frame rate.
constexpr bool fits_encoders(const EncoderSettings& s) {
  const auto is_between = [](std::uint64_t least, std::uint64_t value, std::uint64_t most) {
    return least <= value && value <= most;
  };
  return is_between(16, s.width, 8192) && is_between(16, s.height, 4320) && s.width % 2 == 0 && s.height % 2 == 0 &&
         s.width * s.height <= 33'177'600 && is_between(1, s.frame_rate, 60);
}

constexpr bool is_adjustable_bit_rate(std::uint32_t bit_rate) {
  return min_adjustable_bit_rate <= bit_rate && bit_rate <= max_bit_rate;
}

}  // namespace zelto::media
