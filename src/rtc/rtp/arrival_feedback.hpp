#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/rtp/rtcp.hpp"
#include "rtc/rtp/serial.hpp"

namespace zelto::rtc {

/// Notes when the numbered packets of a whole connection arrive, so that their sender can measure the path.
class ArrivalRecorder {
public:
  void on_packet(Instant now, std::uint16_t transport_sequence, std::uint32_t ssrc);

  bool empty() const { return arrivals_.empty(); }

  /// Appends feedback on everything noted since the last call, in packets that each fit a datagram.
  void write(std::uint32_t ssrc, std::vector<Bytes>& packets);

private:
  struct Arrival {
    std::int64_t number;
    std::int64_t time;  // in ticks of 250 microseconds

    friend auto operator<=>(const Arrival&, const Arrival&) = default;
  };
  std::size_t write_packet(std::uint32_t ssrc, std::size_t first, Bytes& out);

  std::vector<Arrival> arrivals_;
  SerialExtender extender_;
  std::optional<std::int64_t> next_number_;  // behind the last one reported
  std::uint32_t media_source_ = 0;
  std::uint8_t packets_written_ = 0;
};

/// What a receiver tells of one numbered packet.
struct PacketArrival {
  std::uint16_t transport_sequence = 0;
  std::optional<Duration> time;  // on the receiver's clock; nothing: it has not arrived
};

/// Reads such feedback; nothing when it is malformed.
std::optional<std::vector<PacketArrival>> read_arrival_feedback(const RtcpPacket& packet);

}  // namespace zelto::rtc
