/*
 * Declares an H.264 encoder that owns an ISVCEncoder and keeps the damage tracker, the i420
 * picture and the quantizer control from one frame to the next. The constructor is private, so a
 * new encoder comes from open_software_encoder, which returns either the encoder or an error.
 */
#pragma once

#include <cstdint>
#include <memory>

#include "media/bgra_frame.hpp"
#include "media/change_detector.hpp"
#include "media/color_picture.hpp"
#include "media/encoder_output.hpp"
#include "media/encoder_settings.hpp"
#include "media/quantizer_control.hpp"

class ISVCEncoder;

namespace zelto::media {

/// Encodes the screen as Baseline H.264 on the processor.
class SoftwareEncoder {
public:
  EncodeResult encode_software_frame(const SharedFrame& frame, std::uint64_t timestamp_us, PictureKind kind);
  // Stores the number and reports success; encoder_ itself is not touched here.
  bool set_bit_rate(std::uint32_t bit_rate) {
    settings_.bit_rate = bit_rate;
    return true;
  }

  bool keyframe_pending() const { return keyframe_pending_; }
  bool awaiting_output() const { return awaiting_output_; }

private:
  friend tl::expected<SoftwareEncoder, EncoderError> open_software_encoder(const EncoderSettings& settings);

  // The call operator is only declared, so this header can own an ISVCEncoder that it knows by
  // forward declaration alone.
  struct Release {
    void operator()(ISVCEncoder* encoder) const;
  };
  using Encoder = std::unique_ptr<ISVCEncoder, Release>;

  SoftwareEncoder(const EncoderSettings& settings, Encoder encoder);

  using Output = tl::expected<SecretBytes, EncoderError>;
  bool initialize();
  void use_quantizer(int quantizer);
  Output encode_picture(std::uint64_t timestamp_us, PictureKind kind);
  Output encode_sharp_picture(std::uint64_t timestamp_us, bool keyframe);
  Output encode_small_keyframe(std::uint64_t timestamp_us, std::size_t most_bytes);
  Output run_encoder(bool force_keyframe = false);

  EncoderSettings settings_;
  Encoder encoder_;
  DamageTracker damage_;
  YuvPicture<i420> picture_;
  QuantizerControl quantizers_;
  // Starts true, so a fresh encoder reports a pending keyframe.
  bool keyframe_pending_ = true;
  bool initialized_ = false;
  bool awaiting_output_ = false;
};

tl::expected<SoftwareEncoder, EncoderError> open_software_encoder(const EncoderSettings& settings);

}  // namespace zelto::media
