#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/rtp/packet.hpp"
#include "rtc/rtp/packet_protection.hpp"
#include "rtc/rtp/rtcp.hpp"

namespace zelto::rtc {

/// A stream that this side sends. It keeps the latest packets exactly as they left, to send them again: sealing a
/// changed packet under a used number would give away its contents.
class OutgoingStream {
public:
  struct Settings {
    std::uint32_t ssrc = 0;
    std::uint32_t clock_rate = 0;
    Bytes extensions;  // behind the header of each packet
    std::size_t nack_buffer = 0;
  };
  explicit OutgoingStream(Settings settings);

  std::uint32_t ssrc() const { return settings_.ssrc; }
  std::uint16_t next_sequence() const { return next_; }

  /// Numbers and seals a packet. Tells its number, or nothing when it cannot leave.
  std::optional<std::uint16_t> seal(Instant now, const RtpPacket& packet, PacketProtection& protection);

  /// A sealed packet; empty when it is no longer there.
  BytesView sealed(std::uint16_t sequence) const;

  /// Those of the packets asked for that have to leave again now.
  std::vector<std::uint16_t> repetitions(Instant now, std::vector<std::uint16_t> wanted);

  /// Nothing before the first packet.
  std::optional<SenderInfo> report(Instant now) const;
  void on_report(Instant now, const ReportBlock& block);

  /// False when the request only repeats the last one.
  bool is_new_request(const FullPictureRequest& request);

private:
  struct Packet {
    Bytes datagram;                   // its memory is used again and again
    std::optional<Instant> repeated;  // when it last left again
  };

  /// How many packets came after this one.
  std::uint16_t age(std::uint16_t sequence) const { return static_cast<std::uint16_t>(next_ - 1 - sequence); }
  /// Where a packet stands that left, if it still does.
  std::optional<std::size_t> find(std::uint16_t sequence) const;

  const Settings settings_;
  std::vector<Packet> packets_;  // the latest ones; the next one replaces the oldest
  std::size_t next_place_ = 0;
  std::uint16_t next_;  // the number of the next packet
  SenderInfo sent_;
  Instant last_sent_;
  Duration round_trip_{};
  std::optional<std::uint16_t> first_wanted_;
  std::size_t allowance_;  // bytes that may leave again
  std::optional<std::uint8_t> last_request_;
};

}  // namespace zelto::rtc
