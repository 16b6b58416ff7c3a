#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include "base/clock.hpp"
#include "base/secret.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// What an H.264 encoder is opened with. Only its bit rate may change afterwards.
struct EncoderSettings {
  std::uint64_t width = 0;
  std::uint64_t height = 0;
  std::uint32_t frame_rate = 0;  // the most pictures in a second that it will be given
  std::uint32_t bit_rate = 0;
  bool high_profile = false;  // else Baseline
  bool saves_bits = false;    // of text, for some more milliseconds: only the software encoder can

  bool operator==(const EncoderSettings&) const = default;
};

/// An encoder on the graphics card. It works beside the processor and tells by events how far it is. After a failure it
/// is only good for being released.
class EncoderDevice {
public:
  enum class Event { wants_picture, has_unit };

  virtual ~EncoderDevice() = default;

  /// The failure is `timed_out` when nothing happened within `limit`.
  virtual Result<Event> next_event(Duration limit) = 0;

  /// Each picture answers one `wants_picture`. The luma of all rows comes first, then u and v in turn, without gaps.
  virtual Result<void> submit(BytesView nv12, Duration timestamp, bool keyframe) = 0;

  /// The unit that `has_unit` announced, with start codes.
  virtual Result<SecretBytes> take_unit() = 0;

  /// Whether the running encoder follows.
  virtual bool set_bit_rate(std::uint32_t bit_rate) = 0;
};

/// A decoded picture in the memory of its decoder.
struct DevicePicture {
  BytesView nv12;
  std::uint64_t width = 0;
  std::uint64_t height = 0;
  std::uint64_t stride = 0;         // of luma and chroma rows
  std::uint64_t chroma_offset = 0;  // u and v in turn
};

/// A decoder on the graphics card, for all profiles up to High.
class DecoderDevice {
public:
  virtual ~DecoderDevice() = default;

  virtual Result<void> submit(BytesView annexb, Duration timestamp) = 0;

  /// Nothing when it needs more units first. The picture is valid until the next call.
  virtual Result<std::optional<DevicePicture>> next_picture() = 0;
};

/// The video codecs of the computer's graphics cards.
class HardwareCodecs {
public:
  virtual ~HardwareCodecs() = default;
  virtual Result<std::unique_ptr<EncoderDevice>> open_encoder(const EncoderSettings& settings) = 0;
  virtual Result<std::unique_ptr<DecoderDevice>> open_decoder() = 0;
};

/// Those of this computer; both kinds are `not_found` where there are none.
HardwareCodecs& hardware_codecs();

}  // namespace zelto::platform
