#pragma once

#include <variant>

#include "media/decoder_hardware.hpp"
#include "media/decoder_software.hpp"

namespace zelto::media {

/// Turns the units of a remote screen back into pictures, on the graphics card where there is one. Used by one thread,
/// and still usable after any error.
class H264Decoder {
public:
  DecodeResult decode_h264_access_unit(BytesView annexb, std::uint64_t timestamp_us);

  bool is_hardware() const { return std::holds_alternative<HardwareDecoder>(decoder_); }

private:
  friend tl::expected<H264Decoder, DecoderError> open_h264_decoder(PictureLimit limit,
                                                                   platform::HardwareCodecs& codecs);

  using Decoder = std::variant<HardwareDecoder, SoftwareDecoder>;
  explicit H264Decoder(Decoder decoder) : decoder_(std::move(decoder)) {}

  Decoder decoder_;
};

tl::expected<H264Decoder, DecoderError> open_h264_decoder(
    PictureLimit limit, platform::HardwareCodecs& codecs = platform::hardware_codecs());

/// Whether High profile can be decoded here. Found out once in the life of the process.
bool hardware_decoder_available(platform::HardwareCodecs& codecs = platform::hardware_codecs());

}  // namespace zelto::media
