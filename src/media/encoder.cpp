#include "media/encoder.hpp"

#include <cstdlib>
#include <utility>

namespace zelto::media {
namespace {

bool hardware_is_refused() {
  const char* const value = std::getenv("ZELTO_NO_HW_ENC");
  return value != nullptr && std::string_view(value) == "1";
}

}  // namespace

tl::expected<H264Encoder, EncoderError> open_h264_encoder(const EncoderSettings& settings,
                                                          platform::HardwareCodecs& codecs) {
  if (!hardware_is_refused()) {
    if (auto hardware = open_hardware_encoder(settings, codecs))
      return H264Encoder(settings, std::move(*hardware), codecs);
  }
  auto software = open_software_encoder(settings);
  if (!software) return tl::unexpected(software.error());
  return H264Encoder(settings, std::move(*software), codecs);
}

EncodeResult H264Encoder::encode_bgra_frame(const SharedFrame& frame, std::uint64_t timestamp_us, PictureKind kind) {
  if (auto* const software = std::get_if<SoftwareEncoder>(&encoder_)) {
    return software->encode_software_frame(frame, timestamp_us, kind);
  }
  auto encoded = std::get<HardwareEncoder>(encoder_).encode(frame, timestamp_us, kind);
  if (encoded) return std::move(*encoded);
  return switch_to_software(frame, timestamp_us);
}

/// The hardware encoder only goes once the software has shown that it can take over.
EncodeResult H264Encoder::switch_to_software(const SharedFrame& frame, std::uint64_t timestamp_us) {
  auto software = open_software_encoder(settings_);
  if (!software) return tl::unexpected(software.error());
  auto encoded = software->encode_software_frame(frame, timestamp_us, PictureKind::keyframe);
  if (encoded) encoder_ = std::move(*software);
  return encoded;
}

void H264Encoder::adapt(EncoderSettings settings) {
  if (is_hardware()) settings.saves_bits = settings_.saves_bits;  // which means nothing to it
  if (settings == settings_) return;
  EncoderSettings followed = settings_;
  followed.bit_rate = settings.bit_rate;
  if (settings == followed && set_encoder_bitrate(settings.bit_rate)) return;
  settings_ = settings;  // also when it fails, so that it is not tried again for each picture
  if (auto next = open_h264_encoder(settings, *codecs_)) encoder_ = std::move(next->encoder_);
}

bool H264Encoder::set_encoder_bitrate(std::uint32_t bit_rate) {
  if (!is_adjustable_bit_rate(bit_rate)) return false;
  settings_.bit_rate = bit_rate;
  return std::visit([&](auto& encoder) { return encoder.set_bit_rate(bit_rate); }, encoder_);
}

bool H264Encoder::keyframe_pending() const {
  return std::visit([](const auto& encoder) { return encoder.keyframe_pending(); }, encoder_);
}

bool H264Encoder::awaiting_output() const {
  return std::visit([](const auto& encoder) { return encoder.awaiting_output(); }, encoder_);
}

}  // namespace zelto::media
