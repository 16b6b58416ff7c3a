#pragma once

#include <cstdint>
#include <optional>

#include "base/bytes.hpp"
#include "base/clock.hpp"

namespace zelto::rtc {

/// Keeps a large transfer from filling the queues along the path, where keystrokes and pictures would stand behind it.
/// SCTP itself sends more and more until packets are lost. This holds it back as soon as answers take longer.
class FlightLimit {
public:
  /// A packet of ours: notes the chunks that leave for the first time and gives the size of their data.
  std::size_t on_sent(Instant now, BytesView packet);
  /// A packet of the peer, which may acknowledge some.
  void on_received(Instant now, BytesView packet);

  bool has_room() const { return in_flight() < window_; }
  /// Whether the peer has everything that was sent.
  bool is_empty() const { return !last_sent_ || *last_sent_ == acknowledged_; }

private:
  std::uint32_t in_flight() const { return last_sent_ ? *last_sent_ - acknowledged_ - selectively_acknowledged_ : 0; }
  void on_round_trip(Instant now, Duration time);

  std::optional<std::uint32_t> last_sent_;
  std::uint32_t acknowledged_ = 0;
  std::uint32_t selectively_acknowledged_ = 0;

  /// One chunk at a time is watched from its sending to its acknowledgement.
  std::optional<std::uint32_t> watched_;
  Instant watched_since_;
  std::uint32_t most_in_flight_ = 0;  // since then

  /// The quickest answer of this period and the last, which is the path without queues.
  std::optional<Duration> quickest_;
  std::optional<Duration> quickest_before_;
  Instant period_start_;

  std::uint32_t window_ = 4096;
};

}  // namespace zelto::rtc
