/*
 * Gives each decoder error a fixed text.
 */
#include "media/decoder_output.hpp"

namespace zelto::media {

std::string_view decoder_error_text(DecoderError error) {
  switch (error) {
    case DecoderError::invalid_access_unit:
      return "invalid or unsupported H264 access unit";
    case DecoderError::dimensions_exceed_limit:
      return "decoded dimensions exceed the negotiated limit";
    case DecoderError::decode_failed:
      return "software H264 decoding failed";
  }
  // Reached only by a value outside the enumeration; without a default, compilers can warn of a
  // forgotten case.
  return {};
}

}  // namespace zelto::media
