#pragma once

#include <string_view>
#include <variant>

#include "media/encoder_hardware.hpp"
#include "media/encoder_software.hpp"

namespace zelto::media {

/// Turns pictures of the screen into H.264, on the graphics card as long as that works. Used by one thread.
class H264Encoder {
public:
  /// Nothing comes back for a usual picture that shows nothing new, nor for any whose unit is not ready yet.
  EncodeResult encode_bgra_frame(const SharedFrame& frame, std::uint64_t timestamp_us, PictureKind kind);

  /// Goes on as told here. Whatever a running encoder cannot follow takes a new one, which begins with a keyframe. When
  /// there is none to be had, the old one goes on as it is.
  void adapt(EncoderSettings settings);

  /// Whether the running encoder follows. If not, the next one that is opened in its place will.
  bool set_encoder_bitrate(std::uint32_t bit_rate);

  bool is_hardware() const { return std::holds_alternative<HardwareEncoder>(encoder_); }
  std::string_view label() const { return is_hardware() ? "MF-HW" : "OpenH264"; }

  /// The next picture becomes a keyframe whatever the caller asks.
  bool keyframe_pending() const;
  /// The last picture has not come out yet: the encoder wants another one, even the same.
  bool awaiting_output() const;

private:
  friend tl::expected<H264Encoder, EncoderError> open_h264_encoder(const EncoderSettings& settings,
                                                                   platform::HardwareCodecs& codecs);

  using Encoder = std::variant<HardwareEncoder, SoftwareEncoder>;
  H264Encoder(const EncoderSettings& settings, Encoder encoder, platform::HardwareCodecs& codecs)
      : settings_(settings), encoder_(std::move(encoder)), codecs_(&codecs) {}

  EncodeResult switch_to_software(const SharedFrame& frame, std::uint64_t timestamp_us);

  EncoderSettings settings_;
  Encoder encoder_;
  platform::HardwareCodecs* codecs_;
};

/// `ZELTO_NO_HW_ENC=1` in the environment keeps the graphics card out of it.
tl::expected<H264Encoder, EncoderError> open_h264_encoder(
    const EncoderSettings& settings, platform::HardwareCodecs& codecs = platform::hardware_codecs());

}  // namespace zelto::media
