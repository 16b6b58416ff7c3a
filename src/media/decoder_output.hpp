#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <tl/expected.hpp>

#include "media/bgra_frame.hpp"

namespace zelto::media {

enum class DecoderError { invalid_access_unit, dimensions_exceed_limit, decode_failed };
std::string_view decoder_error_text(DecoderError error);

/// Nothing when the unit completes no picture.
using DecodeResult = tl::expected<std::optional<BgraFrame>, DecoderError>;

/// The largest picture that a viewer takes.
struct PictureLimit {
  std::uint64_t width = 0;
  std::uint64_t height = 0;
};

constexpr std::uint64_t max_decoded_pixels = 35'389'440;

}  // namespace zelto::media
