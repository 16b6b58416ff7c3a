#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/rtp/packet.hpp"

namespace zelto::rtc {

/// Cuts encoded pictures into packets (RFC 6184, packetization mode 1) and keeps the clock of their track.
class H264Payloader {
public:
  static constexpr std::size_t max_payload = 1200;
  static constexpr std::uint32_t clock_rate = 90'000;

  /// The track's clock starts at a random time, as receivers expect.
  H264Payloader();
  explicit H264Payloader(std::uint32_t first_timestamp) : first_timestamp_(first_timestamp) {}

  /// The packets of one picture, given as NAL units behind start codes, in the order in which they have to leave. They
  /// carry the present time; then the clock goes on by `duration`.
  std::vector<RtpPacket> packetize(BytesView access_unit, std::uint8_t payload_type, Duration duration);

  /// Lets time pass without a picture.
  void advance(Duration duration) { elapsed_ += duration; }

private:
  std::uint32_t first_timestamp_;
  Duration elapsed_{};  // kept whole, so that rounding never adds up
};

}  // namespace zelto::rtc
