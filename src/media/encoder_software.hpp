#pragma once

#include <cstdint>
#include <memory>

#include "media/bgra_frame.hpp"
#include "media/change_detector.hpp"
#include "media/color_picture.hpp"
#include "media/encoder_fed_rate.hpp"
#include "media/encoder_output.hpp"
#include "media/encoder_settings.hpp"

class ISVCEncoder;

namespace zelto::media {

/// Encodes the screen as Baseline H.264 on the processor.
class SoftwareEncoder {
public:
  EncodeResult encode_software_frame(const SharedFrame& frame, std::uint64_t timestamp_us, bool keyframe);

  bool keyframe_pending() const { return keyframe_pending_; }
  bool awaiting_output() const { return awaiting_output_; }

private:
  friend tl::expected<SoftwareEncoder, EncoderError> open_software_encoder(const EncoderSettings& settings);

  struct Release {
    void operator()(ISVCEncoder* encoder) const;
  };
  using Encoder = std::unique_ptr<ISVCEncoder, Release>;

  SoftwareEncoder(const EncoderSettings& settings, Encoder encoder);

  bool initialize();
  tl::expected<SecretBytes, EncoderError> encode_picture(std::uint64_t timestamp_us, bool force_keyframe);

  EncoderSettings settings_;
  Encoder encoder_;
  FedRate fed_rate_;
  DamageTracker damage_;
  YuvPicture<i420> picture_;
  bool initialized_ = false;
  bool keyframe_pending_ = true;
  bool has_produced_output_ = false;
  bool awaiting_output_ = false;
};

tl::expected<SoftwareEncoder, EncoderError> open_software_encoder(const EncoderSettings& settings);

}  // namespace zelto::media
