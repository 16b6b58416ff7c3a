#pragma once

#include <memory>

#include "base/bytes.hpp"
#include "media/decoder_output.hpp"

class ISVCDecoder;

namespace zelto::media {

/// Decodes Baseline H.264 on the processor. It starts with the first keyframe that brings its parameter sets.
class SoftwareDecoder {
public:
  DecodeResult decode_software_access_unit(BytesView annexb);

private:
  friend tl::expected<SoftwareDecoder, DecoderError> open_software_decoder(PictureLimit limit);

  struct Release {
    void operator()(ISVCDecoder* decoder) const;
  };
  using Decoder = std::unique_ptr<ISVCDecoder, Release>;

  SoftwareDecoder(PictureLimit limit, Decoder decoder) : limit_(limit), decoder_(std::move(decoder)) {}

  DecodeResult decode(BytesView annexb);

  PictureLimit limit_;
  Decoder decoder_;
  Bytes sps_;  // of the stream that is being decoded; empty before the first keyframe
  Bytes pps_;
};

tl::expected<SoftwareDecoder, DecoderError> open_software_decoder(PictureLimit limit);

}  // namespace zelto::media
