#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>

#include "base/clock.hpp"
#include "peer/video/recent_minimum.hpp"
#include "wire/video_report.hpp"

namespace zelto::peer {

/// Learns from the viewer's reports how much video its path carries. It compares what was sent with what arrived: when
/// packets begin to wait somewhere on their way, less is sent. All rates are in bytes a second.
class VideoRateController {
public:
  explicit VideoRateController(Instant now) : last_update_(now) {}

  /// Every packet, with its header, in the order of sending.
  void on_packet_sent(Instant now, std::uint16_t sequence, std::size_t bytes);
  void on_report(Instant now, const wire::VideoReport& report);
  /// From time to time: a viewer that was heard before and is silent now may get nothing any more.
  void on_silence(Instant now);

  /// What may be sent: no more than a full path carries.
  double limit() const {
    return is_full() && counts_bytes_ ? std::min(estimate_, carried_rate(is_moving_)) : estimate_;
  }
  double estimate() const { return estimate_; }
  bool has_report() const { return last_report_.has_value(); }

  Duration round_trip() const { return round_trips_.get(); }
  /// How long packets waited on their way, beyond the time that the way takes.
  Duration queue_delay() const { return queue_delay_; }
  double delivered_rate() const { return delivered_rate_; }
  std::uint64_t bytes_in_flight() const { return sent_bytes_ - delivered_bytes_; }

  /// More was sent than the path carries: packets wait too long, or too many were lost.
  bool is_full() const { return queue_delay_ > full_path || loses_much_ || is_filling_; }
  /// The queue on the way should run empty before more is sent.
  bool is_congested() const;

private:
  /// Below the first the path is free, above the other it is full.
  static constexpr Duration free_path = std::chrono::milliseconds(60), full_path = std::chrono::milliseconds(150);

  struct SentPacket {
    Instant when;
    std::uint16_t sequence;
    std::uint64_t total;  // with it and everything before it
  };

  void note_times(Instant now, const SentPacket& packet, const wire::VideoReport& report);
  bool is_any_overdue(Instant now) const;
  void note_delivery(double rate);
  void note_loss(double expected, double received);
  /// Otherwise it says little about the path that it carries less.
  bool is_busy() const;
  bool is_steadily_busy() const { return was_busy_ && (is_busy() || loses_much_); }
  double carried_rate(bool is_sure) const;
  void reduce(Instant now);
  void grow(Instant now);

  double estimate_ = 800'000;
  double delivered_rate_ = 0;
  std::array<double, 3> last_rates_{};  // each in the time of one report, the last one first
  double full_rate_ = 0;                // when the path was full last
  bool counts_bytes_ = true;            // the viewer does; else nothing is known of what the path delivers
  bool was_busy_ = false;               // since the report before
  bool has_overdue_ = false;            // packets that should have arrived
  bool is_moving_ = false;              // the last report was in time, and packets came just before it
  Duration queue_delay_{};
  bool grows_fast_ = true;
  double expected_lately_ = 0;  // of the packets that the last reports are about, in bytes
  double received_lately_ = 0;
  bool loses_much_ = false;
  bool is_filling_ = false;
  bool was_full_ = false;  // at the report before

  std::deque<SentPacket> sent_;
  std::uint64_t sent_bytes_ = 0;
  std::uint64_t delivered_bytes_ = 0;
  // Ways change while a session lasts.
  RecentMinimum round_trips_{std::chrono::seconds(30)};
  RecentMinimum transits_{
      std::chrono::seconds(30)};  // from this clock to the viewer's, so that only their differences mean anything

  std::optional<Instant> last_report_;
  Instant last_update_;
  std::optional<Instant> last_reduction_;
  std::optional<Instant> last_hold_;
};

}  // namespace zelto::peer
