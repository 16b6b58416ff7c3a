/*
 * Chooses between the graphics card and OpenH264 when a decoder is opened, then hands each unit to
 * the chosen one. The choice lasts for the life of the object: a later hardware error goes to the
 * caller and does not switch to software.
 */
#include "media/decoder.hpp"

#include <fmt/format.h>

#include <cstdio>

#include "platform/message.hpp"

namespace zelto::media {

tl::expected<H264Decoder, DecoderError> open_h264_decoder(PictureLimit limit, platform::HardwareCodecs& codecs) {
  const auto is_side = [](std::uint64_t side) { return side >= 2 && side <= max_frame_side; };
  // The sides are bounded before the product is judged; 8192 by 4320 is exactly max_decoded_pixels
  // and passes.
  if (!is_side(limit.width) || !is_side(limit.height) || limit.width * limit.height > max_decoded_pixels) {
    return tl::unexpected(DecoderError::dimensions_exceed_limit);
  }
  auto device = codecs.open_decoder();
  if (device) return H264Decoder(HardwareDecoder(limit, std::move(*device)));

  platform::write_message(
      stderr, fmt::format("MF H.264 decoder unavailable (0x{:08X}); falling back to OpenH264", device.error().code));
  auto software = open_software_decoder(limit);
  if (!software) return tl::unexpected(software.error());
  return H264Decoder(std::move(*software));
}

DecodeResult H264Decoder::decode_h264_access_unit(BytesView annexb, std::uint64_t timestamp_us) {
  if (auto* const hardware = std::get_if<HardwareDecoder>(&decoder_)) return hardware->decode(annexb, timestamp_us);
  return std::get<SoftwareDecoder>(decoder_).decode_software_access_unit(annexb);
}

bool hardware_decoder_available(platform::HardwareCodecs& codecs) {
  // The first call's codecs settle the answer for later calls, whatever they pass.
  static const bool available = codecs.open_decoder().has_value();
  return available;
}

}  // namespace zelto::media
