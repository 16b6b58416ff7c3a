/*
 * Decodes Baseline H.264 with OpenH264 and converts its I420 pictures to BGRA. Each unit is first
 * split to find its parameter sets, which decide whether it is decoded, skipped or refused. New
 * sets are checked against the limit before the library sees them, and the accepted ones are kept
 * to recognise repeats.
 */
#include "media/decoder_software.hpp"

#include <wels/codec_api.h>

#include <algorithm>

#include "media/color_conversion.hpp"
#include "media/h264_access_unit.hpp"
#include "media/h264_sps.hpp"

namespace zelto::media {
namespace {

constexpr std::uint64_t max_short_side = 4320;

// The short side is bounded whichever way the picture lies, so 4320 by 8192 passes like 8192 by
// 4320 if the limit allows it.
bool fits(std::uint64_t width, std::uint64_t height, PictureLimit limit) {
  return std::min(width, height) >= 2 && std::min(width, height) <= max_short_side && width <= limit.width &&
         height <= limit.height;
}

/// Whether the pictures that the parameter set announces may be decoded.
std::optional<DecoderError> refusal(BytesView sps_bytes, PictureLimit limit) {
  const auto sps = read_h264_sps(sps_bytes);
  if (!sps || sps->profile != H264Sps::baseline) return DecoderError::invalid_access_unit;
  // The block counts are compared with the limit rounded up to whole blocks: a height limit of
  // 1080 allows 68 blocks, or 1088 rows. Only with frame_mbs_only is a map unit one block high,
  // which this comparison relies on.
  const auto size = sps->picture_size();
  // The decoder's memory grows with the whole blocks, also where cropping hides them.
  const bool allowed = size && fits(size->width, size->height, limit) && sps->frame_mbs_only &&
                       sps->width_in_mbs <= (limit.width + 15) / 16 &&
                       sps->height_in_map_units <= (limit.height + 15) / 16;
  if (!allowed) return DecoderError::dimensions_exceed_limit;
  return std::nullopt;
}

DecodeResult to_frame(const std::uint8_t* const planes[3], const SSysMEMBuffer& buffer, PictureLimit limit) {
  // The library reports signed sizes; a negative one becomes 0 and is then refused by fits.
  const auto width = static_cast<std::uint64_t>(std::max(buffer.iWidth, 0));
  const auto height = static_cast<std::uint64_t>(std::max(buffer.iHeight, 0));
  if (!fits(width, height, limit)) return tl::unexpected(DecoderError::dimensions_exceed_limit);
  Pixels pixels;
  pixels.resize(4 * width * height);
  yuv_to_bgra<i420>({planes[0], planes[1], planes[2], static_cast<std::size_t>(buffer.iStride[0]),
                     static_cast<std::size_t>(buffer.iStride[1])},
                    width, height, pixels.data());
  auto frame = new_bgra_frame(width, height, 4 * width, std::move(pixels));
  if (!frame) return tl::unexpected(DecoderError::decode_failed);
  return std::move(*frame);
}

}  // namespace

void SoftwareDecoder::Release::operator()(ISVCDecoder* decoder) const {
  decoder->Uninitialize();
  WelsDestroyDecoder(decoder);
}

tl::expected<SoftwareDecoder, DecoderError> open_software_decoder(PictureLimit limit) {
  const auto is_side = [](std::uint64_t side) { return side >= 16 && side <= max_frame_side; };
  if (!is_side(limit.width) || !is_side(limit.height) || limit.width * limit.height > max_decoded_pixels) {
    return tl::unexpected(DecoderError::dimensions_exceed_limit);
  }
  ISVCDecoder* created = nullptr;
  if (WelsCreateDecoder(&created) != 0 || created == nullptr) return tl::unexpected(DecoderError::decode_failed);
  // Owned from here on, so a failed Initialize below also ends in Release.
  SoftwareDecoder::Decoder decoder(created);
  int none = 0;
  decoder->SetOption(DECODER_OPTION_TRACE_LEVEL, &none);
  decoder->SetOption(DECODER_OPTION_NUM_OF_THREADS, &none);
  const SDecodingParam parameters{};
  if (decoder->Initialize(&parameters) != 0) return tl::unexpected(DecoderError::decode_failed);
  decoder->SetOption(DECODER_OPTION_TRACE_LEVEL, &none);
  // With concealment off, damage is not painted over with guessed picture content.
  decoder->SetOption(DECODER_OPTION_ERROR_CON_IDC, &none);
  return SoftwareDecoder(limit, std::move(decoder));
}

DecodeResult SoftwareDecoder::decode_software_access_unit(BytesView annexb) {
  const auto unit = h264_annexb_to_avcc(annexb);
  if (!unit) return tl::unexpected(DecoderError::invalid_access_unit);

  // Compared with the sets of the last accepted stream start; empty ones mean that none has been
  // accepted yet.
  const bool configured = !sps_.empty();
  const bool repeats_sets = std::ranges::equal(unit->sps, sps_) && std::ranges::equal(unit->pps, pps_);
  const bool has_no_sets = unit->sps.empty() && unit->pps.empty();
  // Units that change no sets go straight to the decoder, or yield nothing while there is no
  // stream to continue. A keyframe that brings its sets is checked again below even if they are
  // the same.
  if (has_no_sets || (!unit->keyframe && repeats_sets)) return configured ? decode(annexb) : DecodeResult();
  if (!unit->keyframe && !configured && !unit->sps.empty() && !unit->pps.empty()) return std::nullopt;

  if (!unit->starts_stream()) return tl::unexpected(DecoderError::invalid_access_unit);
  // A refusal leaves the earlier sets in place, so units of the earlier stream are still
  // recognised.
  if (const auto error = refusal(unit->sps, limit_)) return tl::unexpected(*error);
  sps_.assign(unit->sps.begin(), unit->sps.end());
  pps_.assign(unit->pps.begin(), unit->pps.end());
  return decode(annexb);
}

DecodeResult SoftwareDecoder::decode(BytesView annexb) {
  std::uint8_t* planes[3] = {};
  SBufferInfo info{};
  if (decoder_->DecodeFrameNoDelay(annexb.data(), static_cast<int>(annexb.size()), planes, &info) != dsErrorFree) {
    return tl::unexpected(DecoderError::decode_failed);
  }
  // No picture came out, but one may be held back; flushing fetches it now instead of with a later
  // unit.
  if (info.iBufferStatus != 1) {
    int waiting = 0;
    decoder_->GetOption(DECODER_OPTION_NUM_OF_FRAMES_REMAINING_IN_BUFFER, &waiting);
    if (waiting > 0) decoder_->FlushFrame(planes, &info);
  }
  if (info.iBufferStatus != 1 || planes[0] == nullptr) return std::nullopt;
  // The planes belong to the decoder and hold only until its next call, so they are converted at
  // once.
  return to_frame(planes, info.UsrData.sSystemBuffer, limit_);
}

}  // namespace zelto::media
