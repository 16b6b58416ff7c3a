/*
 * Feeds H.264 units to a decoder device and turns the NV12 pictures it hands back into BGRA
 * frames. Units are dropped until one holds an IDR slice; after that each is submitted and the
 * device is drained. The layout a device reports is checked against its memory before a pixel is
 * read.
 */
#include "media/decoder_hardware.hpp"

#include <algorithm>

#include "media/color_conversion.hpp"
#include "media/h264_access_unit.hpp"

namespace zelto::media {
namespace {

constexpr int max_pictures_per_unit = 8;

/// Looks only for an IDR slice; the device judges the rest.
bool has_idr_slice(BytesView annexb) {
  for (std::size_t at = 0; at + 4 <= annexb.size(); ++at) {
    // The three-byte start code is also the end of the four-byte one, so both forms match. The low
    // five bits are the unit type: 0x65 gives 5, 0x41 gives 1.
    if (annexb[at] == 0 && annexb[at + 1] == 0 && annexb[at + 2] == 1 && (annexb[at + 3] & 0x1f) == 5) return true;
  }
  return false;
}

DecodeResult to_frame(const platform::DevicePicture& picture, PictureLimit limit) {
  const auto [nv12_bytes, width, height, stride, chroma_offset] = picture;
  if (width < 2 || height < 2 || width > limit.width || height > limit.height || width * height > max_decoded_pixels) {
    return tl::unexpected(DecoderError::dimensions_exceed_limit);
  }
  const std::uint64_t size = nv12_bytes.size(), chroma_rows = (height + 1) / 2;
  // The order matters: the first two tests keep height * stride within the memory size, and the
  // offset is compared with the size before it is subtracted. With 672 bytes, stride 32 and height
  // 10, an offset of 512 leaves exactly the 5 chroma rows needed.
  if (stride < (width + 1) / 2 * 2 || stride > size / height || chroma_offset < height * stride ||
      chroma_offset > size || chroma_rows > (size - chroma_offset) / stride) {
    return tl::unexpected(DecoderError::decode_failed);
  }
  const std::uint8_t* const chroma = nv12_bytes.data() + chroma_offset;
  Pixels pixels;
  pixels.resize(4 * width * height);
  yuv_to_bgra<nv12>({nv12_bytes.data(), chroma, chroma + 1, stride, stride}, width, height, pixels.data());
  auto frame = new_bgra_frame(width, height, 4 * width, std::move(pixels));
  if (!frame) return tl::unexpected(DecoderError::dimensions_exceed_limit);
  return std::move(*frame);
}

}  // namespace

DecodeResult HardwareDecoder::decode(BytesView annexb, std::uint64_t timestamp_us) {
  if (annexb.empty() || annexb.size() > max_h264_unit_bytes) return tl::unexpected(DecoderError::invalid_access_unit);
  idr_seen_ = idr_seen_ || has_idr_slice(annexb);
  if (!idr_seen_) return std::nullopt;
  if (!device_->submit(annexb, std::chrono::microseconds(timestamp_us))) {
    return tl::unexpected(DecoderError::decode_failed);
  }

  // Starts as a success without a picture, and each later picture replaces the one before.
  DecodeResult newest;
  for (int i = 0; i < max_pictures_per_unit; ++i) {
    const auto picture = device_->next_picture();
    if (!picture) return tl::unexpected(DecoderError::decode_failed);
    if (!*picture) break;
    newest = to_frame(**picture, limit_);
    if (!newest) break;
  }
  return newest;
}

}  // namespace zelto::media
