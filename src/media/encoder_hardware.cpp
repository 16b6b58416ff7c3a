#include "media/encoder_hardware.hpp"

#include <utility>

#include "media/h264_access_unit.hpp"

namespace zelto::media {
namespace {

using platform::EncoderDevice;
using platform::Failure;
using platform::Result;

constexpr Duration answer_limit = std::chrono::milliseconds(200);
constexpr std::uint32_t max_silent_pictures = 7;

}  // namespace

std::optional<HardwareEncoder> open_hardware_encoder(const EncoderSettings& settings,
                                                     platform::HardwareCodecs& codecs) {
  if (!fits_encoders(settings) || !is_adjustable_bit_rate(settings.bit_rate)) return std::nullopt;
  auto device = codecs.open_encoder(settings);
  if (!device) return std::nullopt;
  return HardwareEncoder(settings, std::move(*device));
}

HardwareEncoder::HardwareEncoder(const EncoderSettings& settings, std::unique_ptr<EncoderDevice> device)
    : device_(std::move(device)), picture_(settings.width, settings.height) {}

Result<std::optional<EncodedFrame>> HardwareEncoder::encode(const SharedFrame& frame, std::uint64_t timestamp_us,
                                                            PictureKind kind) {
  const bool keyframe_wanted = is_keyframe(kind) || keyframe_pending_;
  const RowRange changed = damage_.frame_changed_since_last(frame);
  if (changed.empty() && kind == PictureKind::usual && !keyframe_wanted && !awaiting_output_) return std::nullopt;
  picture_.draw(*frame, changed);

  auto annexb = run_device(timestamp_us, keyframe_wanted);
  if (!annexb) return tl::unexpected(annexb.error());
  awaiting_output_ = annexb->empty();
  if (awaiting_output_) {
    if (++silent_pictures_ > max_silent_pictures) return tl::unexpected(Failure::timed_out());
    return std::nullopt;
  }
  silent_pictures_ = 0;

  const auto unit = h264_annexb_to_avcc(*annexb);
  if (!unit) return tl::unexpected(Failure());
  keyframe_pending_ = (keyframe_wanted || keyframe_pending_) && !unit->starts_stream();
  return EncodedFrame{std::move(*annexb), unit->keyframe};
}

/// Hands the picture over and returns the latest unit, which may belong to an earlier picture. Empty when the device
/// rather wants another picture first.
Result<SecretBytes> HardwareEncoder::run_device(std::uint64_t timestamp_us, bool keyframe) {
  const Instant deadline = SteadyClock::now() + answer_limit;
  bool submitted = false;
  bool wants_next = false;
  SecretBytes unit;
  const auto submit = [&] {
    submitted = true;
    return device_->submit(picture_.bytes(), std::chrono::microseconds(timestamp_us), keyframe);
  };

  if (unanswered_wishes_ > 0) {
    --unanswered_wishes_;
    if (const auto taken = submit(); !taken) return tl::unexpected(taken.error());
  }
  while (true) {
    const bool may_leave = submitted && (!unit.empty() || wants_next);
    const Duration limit = may_leave ? Duration::zero() : deadline - SteadyClock::now();
    const auto event = device_->next_event(std::max(limit, Duration::zero()));
    if (!event) {
      if (event.error().kind == Failure::Kind::timed_out && may_leave) return unit;
      return tl::unexpected(event.error());
    }
    switch (*event) {
      case EncoderDevice::Event::wants_picture:
        if (!submitted) {
          if (const auto taken = submit(); !taken) return tl::unexpected(taken.error());
          break;
        }
        ++unanswered_wishes_;
        if (!unit.empty()) return unit;
        wants_next = true;
        break;
      case EncoderDevice::Event::has_unit: {
        auto taken = device_->take_unit();
        if (!taken) return tl::unexpected(taken.error());
        if (taken->empty() || taken->size() > max_h264_unit_bytes) break;
        if (!unit.empty()) keyframe_pending_ = true;  // what follows builds on the unit that is given up here
        unit = std::move(*taken);
        if (submitted) return unit;
        break;
      }
    }
  }
}

}  // namespace zelto::media
