#include "media/encoder_output.hpp"

namespace zelto::media {

std::string_view encoder_error_text(EncoderError error) {
  switch (error) {
    case EncoderError::invalid_parameters:
      return "invalid encoder dimensions, rate, or timestamp";
    case EncoderError::failed:
      return "encoder failed and must be recreated";
    case EncoderError::keyframe_recovery_failed:
      return "encoder could not recover a keyframe within three seconds";
    case EncoderError::malformed_access_unit:
      return "malformed or oversized H264 access unit";
  }
  return {};
}

}  // namespace zelto::media
