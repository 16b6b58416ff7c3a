#pragma once

#include <optional>
#include <string_view>
#include <tl/expected.hpp>

#include "base/secret.hpp"

namespace zelto::media {

enum class PictureKind {
  usual,
  keyframe,
  small_keyframe,  // for a path that nobody knows yet; only an encoder that saves bits can make one
  refinement,      // of a screen that stands still: as good as the encoder can
};

constexpr bool is_keyframe(PictureKind kind) {
  return kind == PictureKind::keyframe || kind == PictureKind::small_keyframe;
}

/// One encoded picture, just as the encoder made it, after it passed the validator.
struct EncodedFrame {
  SecretBytes annexb;
  bool keyframe = false;
};

enum class EncoderError { invalid_parameters, failed, keyframe_recovery_failed, malformed_access_unit };
std::string_view encoder_error_text(EncoderError error);

/// Nothing when the picture was skipped or its unit is not ready yet.
using EncodeResult = tl::expected<std::optional<EncodedFrame>, EncoderError>;

}  // namespace zelto::media
