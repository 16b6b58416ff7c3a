#pragma once

#include <cstddef>
#include <optional>

#include "base/clock.hpp"

namespace zelto::peer {

/// Spreads the packets of a picture over time, so that a key frame does not fill the path's queues, and feels its way
/// to what the path carries. All rates are in bytes a second, and packets count with the 12 bytes of their header.
class VideoPacer {
public:
  explicit VideoPacer(Instant now) : last_update_(now), last_increase_(now) {}

  /// Before the first packet of a picture: `bytes` is the size of all its packets.
  void on_feedback(Instant now, std::size_t bytes);
  /// Nothing when the packet may leave now, else how long to wait before asking again.
  std::optional<Duration> delay_for_send(Instant now, std::size_t bytes);
  void on_keyframe_sent(Instant now);

  /// The viewer could not go on without another key frame. It may have lost the last one, so that less is tried then.
  void on_keyframe_request(Instant now);

  /// What arrived in a second without waiting on its way. The path carries at least that, as long as nothing was lost.
  void on_delivery(Instant now, double rate);

  /// What the viewer's reports allow.
  void set_limit(double limit);
  /// Lets the rate grow once a second, without a key frame that has shown what gets through.
  void set_gradual_growth(bool is_on) { increase_enabled_ = is_on; }

  /// What the path is believed to carry.
  double rate() const;

private:
  void refill(Instant now);
  bool raise_ceiling(Instant now);
  double capacity() const;

  Instant last_update_;
  Instant last_increase_;
  std::optional<Instant> probe_since_;  // when the first key frame left that has still to prove the present rate
  std::optional<Instant> last_keyframe_sent_;
  std::optional<Instant> last_reduction_;
  double estimate_ = 500'000;
  double limit_ = 12'000'000;
  double ceiling_ = 12'000'000;
  double pacing_rate_ = 500'000;
  double tokens_ = 10'000;  // less than none after a packet that is larger than the bucket
  bool fast_start_ = true;
  bool increase_enabled_ = false;
};

}  // namespace zelto::peer
