#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <tl/expected.hpp>

#include "async/one_shot.hpp"
#include "async/queue.hpp"
#include "media/encoder.hpp"

namespace zelto::media {

/// One picture of the screen for the encoder.
struct EncodeRequest {
  SharedFrame frame;
  std::uint64_t timestamp_us = 0;  // since the session began
  PictureKind kind = PictureKind::usual;
  std::optional<EncoderSettings> settings = {};  // from this picture on, as far as that can be had
};

/// What became of it.
struct EncodedPicture {
  std::optional<EncodedFrame> unit;  // nothing when it was skipped or is not ready yet
  std::string_view encoder_label;
  bool keyframe_pending = false;
  bool awaiting_output = false;  // the encoder wants another picture, even the same
};

using EncodedPictureResult = tl::expected<EncodedPicture, EncoderError>;

/// Gives nothing when the encoder has ended.
using EncodeAnswer = async::Answer<EncodedPictureResult>;

/// The owner's end of a thread that encodes the screen of one session. When it goes the thread ends, after the picture
/// that it is at; nobody waits for that.
class ScreenEncoderJob {
public:
  struct Order {
    EncodeRequest request;
    async::Reply<EncodedPictureResult> reply;
  };
  explicit ScreenEncoderJob(async::QueueSender<Order> orders) : orders_(std::move(orders)) {}

  /// The next picture may only come after the answer.
  EncodeAnswer encode(EncodeRequest request) const;

private:
  async::QueueSender<Order> orders_;
};

/// Fails with an `EngineError` when there is no thread to be had. An encoder that cannot be opened says so in its first
/// answer.
ScreenEncoderJob start_screen_encoder(std::uint64_t width, std::uint64_t height, std::uint32_t bit_rate,
                                      bool high_profile,
                                      platform::HardwareCodecs& codecs = platform::hardware_codecs());

}  // namespace zelto::media
