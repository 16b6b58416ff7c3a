#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "base/clock.hpp"
#include "rtc/rtp/arrival_log.hpp"
#include "rtc/rtp/packet.hpp"
#include "rtc/rtp/reception.hpp"
#include "rtc/rtp/rtcp.hpp"
#include "rtc/rtp/section.hpp"

namespace zelto::rtc {

/// A packet for the reader of a line.
struct PacketReceived {
  std::size_t section = 0;
  RtpPacket packet;
};

/// All streams that the peer sends: finds the line of each packet, puts repaired ones in the place of the lost ones and
/// knows what is missing.
class IncomingStreams {
public:
  /// `nack_history` tells how many of the newest packets of a stream are worth asking for.
  IncomingStreams(std::vector<RtpSection> sections, std::size_t nack_history);

  /// Nothing for a packet that no reader needs.
  std::optional<PacketReceived> on_packet(Instant now, const RtpView& packet);
  void on_sender_report(Instant now, const SenderReport& report);

  /// The number that a packet has among all of the connection, if the peer counts them.
  std::optional<std::uint16_t> transport_sequence(const RtpView& packet) const;
  /// The stream that shows a line now.
  std::optional<std::uint32_t> latest_ssrc(std::size_t section) const;

  bool is_complete() const;
  /// Whether a packet is missing that was never asked for.
  bool has_new_gap() const;

  struct Missing {
    std::uint32_t ssrc;
    std::vector<std::uint16_t> numbers;
  };
  /// What to ask for now.
  std::vector<Missing> take_missing(bool only_new = false);

  bool empty() const { return streams_.empty(); }
  std::vector<ReportBlock> report(Instant now);

private:
  struct Payload {
    std::uint32_t clock_rate = 0;  // 0: no such payload type
    std::optional<std::uint8_t> repaired_type;
    bool has_nack = false;
  };
  struct Section {
    RtpSection agreed;
    std::array<Payload, 128> payloads{};
    std::optional<std::uint32_t> latest_ssrc;
  };
  struct Stream {
    std::uint32_t ssrc;
    std::size_t section;
    std::optional<std::uint32_t> repaired_ssrc;
    ArrivalLog log;
    bool has_nack = false;
    Reception reception;
  };

  Stream* find(std::uint32_t ssrc);
  Stream* find_or_add(const RtpView& packet);
  Stream* add(std::uint32_t ssrc, std::size_t section);
  std::optional<std::size_t> section_of(const RtpView& packet) const;
  std::optional<PacketReceived> on_repair(const Stream& repairs, const RtpHeader& header, BytesView payload);
  std::optional<PacketReceived> deliver(Stream& stream, const RtpHeader& header, BytesView payload);

  std::vector<Section> sections_;
  std::deque<Stream> streams_;
  std::size_t nack_history_;
};

}  // namespace zelto::rtc
