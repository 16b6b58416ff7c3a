#include "media/encoder_software.hpp"

#include <wels/codec_api.h>

#include <algorithm>
#include <utility>

#include "media/h264_access_unit.hpp"
#include "platform/processors.hpp"

namespace zelto::media {
namespace {

/// Of a picture that stands still on a slow line: small text looks as on the screen.
constexpr int refined_quantizer = 28;

/// In bytes. It takes a third of a second on a line of 1 Mbit/s.
constexpr std::size_t early_picture_size = 40'000;

/// One processor stays free for capture and the session.
int encoder_threads() {
  return std::clamp(static_cast<int>(platform::available_processors()) - 1, 1, 8);
}

ELevelIdc level_for(const EncoderSettings& s) {
  if (s.width <= 1280 && s.height <= 720) return LEVEL_3_1;
  return s.frame_rate <= 30 ? LEVEL_4_0 : LEVEL_4_2;
}

void apply(const EncoderSettings& settings, int quantizer, SEncParamExt& p) {
  const int threads = encoder_threads();
  const int width = static_cast<int>(settings.width), height = static_cast<int>(settings.height);
  const int bit_rate = static_cast<int>(settings.bit_rate);
  const float frame_rate = static_cast<float>(settings.frame_rate);

  p.iUsageType = settings.saves_bits ? SCREEN_CONTENT_REAL_TIME : CAMERA_VIDEO_REAL_TIME;
  p.iPicWidth = width;
  p.iPicHeight = height;
  p.iTargetBitrate = bit_rate;
  p.iRCMode = RC_OFF_MODE;
  p.fMaxFrameRate = frame_rate;
  p.iTemporalLayerNum = 1;
  p.iSpatialLayerNum = 1;
  p.iComplexityMode = LOW_COMPLEXITY;
  p.uiIntraPeriod = 0;
  p.eSpsPpsIdStrategy = CONSTANT_ID;
  p.bEnableFrameSkip = false;
  p.iMinQp = 0;
  p.iMaxQp = 51;
  p.bEnableLongTermReference = false;
  p.iLtrMarkPeriod = 30;
  p.iMultipleThreadIdc = static_cast<unsigned short>(threads);
  p.iLoopFilterDisableIdc = 0;
  p.bEnableDenoise = false;
  p.bEnableBackgroundDetection = false;
  p.bEnableAdaptiveQuant = false;
  p.bEnableSceneChangeDetect = true;

  SSpatialLayerConfig& layer = p.sSpatialLayers[0];
  layer.iVideoWidth = width;
  layer.iVideoHeight = height;
  layer.fFrameRate = frame_rate;
  layer.iSpatialBitrate = bit_rate;
  layer.iMaxSpatialBitrate = bit_rate;
  layer.iDLayerQp = quantizer;
  layer.uiProfileIdc = PRO_BASELINE;
  layer.uiLevelIdc = level_for(settings);
  if (threads > 1) {
    constexpr unsigned int max_slice_bytes = 60'000;
    layer.sSliceArgument.uiSliceMode = SM_SIZELIMITED_SLICE;
    layer.sSliceArgument.uiSliceSizeConstraint = max_slice_bytes;
    p.uiMaxNalSize = max_slice_bytes;
  } else {
    layer.sSliceArgument.uiSliceMode = SM_SINGLE_SLICE;
    layer.sSliceArgument.uiSliceNum = 1;
  }
  layer.bVideoSignalTypePresent = true;
  layer.bFullRange = false;
  layer.bColorDescriptionPresent = true;
  layer.uiColorPrimaries = CP_BT709;
  layer.uiTransferCharacteristics = TRC_BT709;
  layer.uiColorMatrix = CM_SMPTE170M;
}

bool holds_keyframe(BytesView annexb) {
  const auto unit = h264_annexb_to_avcc(annexb);
  return unit && unit->keyframe;
}

void silence(ISVCEncoder& encoder) {
  int quiet = 0;
  encoder.SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);
}

}  // namespace

void SoftwareEncoder::Release::operator()(ISVCEncoder* encoder) const {
  encoder->Uninitialize();
  WelsDestroySVCEncoder(encoder);
}

tl::expected<SoftwareEncoder, EncoderError> open_software_encoder(const EncoderSettings& settings) {
  if (!fits_encoders(settings) || settings.bit_rate < 1 || settings.bit_rate > max_bit_rate) {
    return tl::unexpected(EncoderError::invalid_parameters);
  }
  ISVCEncoder* encoder = nullptr;
  if (WelsCreateSVCEncoder(&encoder) != 0 || encoder == nullptr) return tl::unexpected(EncoderError::failed);
  return SoftwareEncoder(settings, SoftwareEncoder::Encoder(encoder));
}

SoftwareEncoder::SoftwareEncoder(const EncoderSettings& settings, Encoder encoder)
    : settings_(settings), encoder_(std::move(encoder)), picture_(settings.width, settings.height) {}

EncodeResult SoftwareEncoder::encode_software_frame(const SharedFrame& frame, std::uint64_t timestamp_us,
                                                    PictureKind kind) {
  if (keyframe_pending_ && !is_keyframe(kind)) kind = PictureKind::keyframe;
  const RowRange changed = damage_.frame_changed_since_last(frame);
  if (changed.empty() && kind == PictureKind::usual && !awaiting_output_) return std::nullopt;
  picture_.draw(*frame, changed);

  auto annexb = encode_picture(timestamp_us, kind);
  if (!annexb) return tl::unexpected(annexb.error());
  awaiting_output_ = annexb->empty();
  const bool keyframe_wanted = is_keyframe(kind);
  if (awaiting_output_) {
    keyframe_pending_ = keyframe_wanted;
    return std::nullopt;
  }

  const auto unit = h264_annexb_to_avcc(*annexb);
  if (!unit) return tl::unexpected(EncoderError::malformed_access_unit);
  keyframe_pending_ = keyframe_wanted && !unit->starts_stream();
  if (keyframe_pending_) return tl::unexpected(EncoderError::keyframe_recovery_failed);
  return EncodedFrame{std::move(*annexb), unit->keyframe};
}

/// Memory for the encoder's work is only taken once there is a picture to encode.
bool SoftwareEncoder::initialize() {
  if (std::max(settings_.width, settings_.height) > 3840 || std::min(settings_.width, settings_.height) > 2160) {
    return false;
  }
  SEncParamExt parameters{};
  if (encoder_->GetDefaultParams(&parameters) != 0) return false;
  apply(settings_, refined_quantizer, parameters);
  silence(*encoder_);  // initialising would write to the standard error stream
  if (encoder_->InitializeExt(&parameters) != 0) return false;
  silence(*encoder_);
  int format = videoFormatI420;
  encoder_->SetOption(ENCODER_OPTION_DATAFORMAT, &format);
  return true;
}

/// One for the whole picture: the encoder's own rate control takes more time and more bytes for poorer text.
void SoftwareEncoder::use_quantizer(int quantizer) {
  SEncParamExt parameters{};
  encoder_->GetDefaultParams(&parameters);
  apply(settings_, quantizer, parameters);
  encoder_->SetOption(ENCODER_OPTION_SVC_ENCODE_PARAM_EXT, &parameters);
}

SoftwareEncoder::Output SoftwareEncoder::encode_picture(std::uint64_t timestamp_us, PictureKind kind) {
  if (!initialized_ && !initialize()) return tl::unexpected(EncoderError::failed);
  initialized_ = true;

  if (kind == PictureKind::refinement) {
    use_quantizer(settings_.saves_bits ? refined_quantizer : QuantizerControl::sharp);
    return run_encoder();
  }
  if (!settings_.saves_bits) return encode_sharp_picture(timestamp_us, is_keyframe(kind));
  if (kind == PictureKind::small_keyframe) return encode_small_keyframe(timestamp_us, early_picture_size);
  constexpr double longest = 0.4;  // seconds on the way
  const auto most_bytes = static_cast<std::size_t>(longest * settings_.bit_rate / 8);
  if (kind == PictureKind::keyframe) return encode_small_keyframe(timestamp_us, most_bytes);
  use_quantizer(quantizers_.for_picture(timestamp_us, settings_.bit_rate));
  auto picture = run_encoder();
  // When much changes at once, the encoder makes a keyframe by itself, as fine as the pictures before. One that would
  // hold up the line for more than a second is made again. Nobody misses the first, since a keyframe stands alone.
  if (picture && picture->size() > settings_.bit_rate / 8 && holds_keyframe(*picture)) {
    return encode_small_keyframe(timestamp_us, most_bytes);
  }
  if (picture) quantizers_.on_picture(picture->size());
  return picture;
}

/// On a fast line.
SoftwareEncoder::Output SoftwareEncoder::encode_sharp_picture(std::uint64_t timestamp_us, bool keyframe) {
  if (!keyframe) {
    use_quantizer(quantizers_.for_sharp_picture(timestamp_us, settings_.bit_rate));
    auto picture = run_encoder();
    // What the encoder makes a keyframe by itself may be the beginning of a film.
    constexpr double longest = 0.05;  // seconds on the way
    if (!picture || static_cast<double>(picture->size()) < longest * settings_.bit_rate / 8 ||
        !holds_keyframe(*picture)) {
      if (picture) quantizers_.on_picture(picture->size());
      return picture;
    }
  }
  const int quantizer = QuantizerControl::for_sharp_keyframe(settings_.bit_rate, settings_.width * settings_.height);
  use_quantizer(quantizer);
  auto picture = run_encoder(true);
  if (picture) quantizers_.on_sharp_keyframe(timestamp_us, quantizer, picture->size(), settings_.bit_rate);
  return picture;
}

/// Nobody knows how large it becomes, so one that is too large is made again.
SoftwareEncoder::Output SoftwareEncoder::encode_small_keyframe(std::uint64_t timestamp_us, std::size_t most_bytes) {
  int next = QuantizerControl::for_keyframe;
  while (true) {
    const int quantizer = next;
    use_quantizer(quantizer);
    auto keyframe = run_encoder(true);
    if (keyframe) next = QuantizerControl::for_smaller_keyframe(quantizer, keyframe->size(), most_bytes);
    if (next > quantizer) continue;
    quantizers_.on_keyframe(timestamp_us, quantizer);
    return keyframe;
  }
}

SoftwareEncoder::Output SoftwareEncoder::run_encoder(bool force_keyframe) {
  if (force_keyframe) encoder_->ForceIntraFrame(true);

  const auto planes = picture_.planes();
  SSourcePicture source{};
  source.iColorFormat = videoFormatI420;
  source.iPicWidth = static_cast<int>(settings_.width);
  source.iPicHeight = static_cast<int>(settings_.height);
  source.pData[0] = planes.y;
  source.pData[1] = planes.u;
  source.pData[2] = planes.v;
  source.iStride[0] = static_cast<int>(planes.luma_stride);
  source.iStride[1] = source.iStride[2] = static_cast<int>(planes.chroma_stride);
  SFrameBSInfo output{};
  if (encoder_->EncodeFrame(&source, &output) != 0) return tl::unexpected(EncoderError::failed);

  // The output belongs to the encoder and is overwritten by its next picture.
  SecretBytes annexb;
  for (int i = 0; i < output.iLayerNum; ++i) {
    const SLayerBSInfo& layer = output.sLayerInfo[i];
    std::size_t size = 0;
    for (int nal = 0; nal < layer.iNalCount; ++nal) size += static_cast<std::size_t>(layer.pNalLengthInByte[nal]);
    annexb.insert(annexb.end(), layer.pBsBuf, layer.pBsBuf + size);
  }
  return annexb;
}

}  // namespace zelto::media
