#pragma once

#include <memory>

#include "media/bgra_frame.hpp"
#include "media/change_detector.hpp"
#include "media/color_picture.hpp"
#include "media/encoder_output.hpp"
#include "media/encoder_settings.hpp"

namespace zelto::media {

/// Encodes the screen on a graphics card, one picture after the other.
class HardwareEncoder {
public:
  HardwareEncoder(const EncoderSettings& settings, std::unique_ptr<platform::EncoderDevice> device);

  /// The kind of a failure does not matter: it always means to go on with another encoder.
  platform::Result<std::optional<EncodedFrame>> encode(const SharedFrame& frame, std::uint64_t timestamp_us,
                                                       PictureKind kind);
  bool set_bit_rate(std::uint32_t bit_rate) { return device_->set_bit_rate(bit_rate); }

  bool keyframe_pending() const { return keyframe_pending_; }
  bool awaiting_output() const { return awaiting_output_; }

private:
  platform::Result<SecretBytes> run_device(std::uint64_t timestamp_us, bool keyframe);

  std::unique_ptr<platform::EncoderDevice> device_;
  DamageTracker damage_;
  YuvPicture<nv12> picture_;
  std::uint32_t unanswered_wishes_ = 0;  // for pictures that were not there yet
  std::uint32_t silent_pictures_ = 0;    // without a unit, in a row
  bool keyframe_pending_ = true;
  bool awaiting_output_ = false;
};

/// Nothing when the settings or the computer leave no choice but the software encoder.
std::optional<HardwareEncoder> open_hardware_encoder(const EncoderSettings& settings, platform::HardwareCodecs& codecs);

}  // namespace zelto::media
