#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "rtc/sctp/flight_window.hpp"

namespace zelto::rtc {

/// Keeps a large transfer from filling the queues along the path, where keystrokes and pictures would stand behind it.
/// SCTP itself sends more and more until packets are lost. This watches the packets of both sides and holds it back.
class FlightLimit {
public:
  /// A packet of ours: notes the chunks that leave for the first time and gives the size of their data.
  std::size_t on_sent(Instant now, BytesView packet);
  /// A packet of the peer, which may acknowledge some.
  void on_received(Instant now, BytesView packet);

  bool has_room() const { return in_flight() < window_.size(); }
  std::uint32_t in_flight() const { return last_sent_ ? *last_sent_ - acknowledged_ - selectively_acknowledged_ : 0; }
  /// The number of the last chunk that was sent. There has to be one.
  std::uint32_t last_sent() const { return *last_sent_; }
  /// Whether the peer has everything up to this chunk.
  bool has_arrived(std::uint32_t number) const;
  /// Whether the peer has everything that was sent.
  bool is_empty() const { return !last_sent_ || *last_sent_ == acknowledged_; }

private:
  /// Chunks that left at one time, up to this number.
  struct Departure {
    std::uint32_t last;
    Instant time;
  };

  /// A round trip that is under way.
  struct Round {
    std::uint32_t end;  // this chunk's acknowledgement ends it
    Instant start;
    std::uint32_t arrived_before;
    std::uint32_t most_in_flight = 0;
    std::optional<Duration> quickest = {};
  };

  std::uint32_t arrived() const { return acknowledged_ + selectively_acknowledged_; }
  void on_answer(Instant now, std::uint32_t newest);

  std::optional<std::uint32_t> last_sent_;
  std::uint32_t acknowledged_ = 0;
  std::uint32_t selectively_acknowledged_ = 0;
  std::uint32_t last_answer_ = 0;
  std::deque<Departure> departures_;  // of what is not acknowledged
  std::optional<Round> round_;
  FlightWindow window_;
};

}  // namespace zelto::rtc
