#pragma once

#include <memory>

#include "media/decoder_output.hpp"
#include "platform/hardware_codecs.hpp"

namespace zelto::media {

/// Decodes H.264 of every profile on a graphics card, from the first IDR picture on.
class HardwareDecoder {
public:
  HardwareDecoder(PictureLimit limit, std::unique_ptr<platform::DecoderDevice> device)
      : limit_(limit), device_(std::move(device)) {}

  DecodeResult decode(BytesView annexb, std::uint64_t timestamp_us);

private:
  PictureLimit limit_;
  std::unique_ptr<platform::DecoderDevice> device_;
  bool idr_seen_ = false;
};

}  // namespace zelto::media
