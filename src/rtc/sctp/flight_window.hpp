#pragma once

#include <cstdint>
#include <deque>

#include "base/clock.hpp"

namespace zelto::rtc {

/// What one round trip told: it begins with a packet and ends when the peer has it.
struct RoundTrip {
  Duration quickest;            // the smallest of all answer times within it
  double rate = 0;              // packets that arrived, for each second
  std::uint32_t in_flight = 0;  // the most at one time
};

/// Decides how many packets may be under way at once: enough to fill the line, but not the queues along it.
///
/// Late answers tell of a queue of our own, or of a line whose delay wavers, as it does over the air. Which of the two
/// it is shows when less is sent for a moment: only our own queue gets shorter then.
class FlightWindow {
public:
  void on_round_trip(Instant now, const RoundTrip& round);
  std::uint32_t size() const { return size_; }

private:
  enum class Phase {
    starting,   // grows for as long as that pays
    steady,     // keeps to what the line carries
    emptying,   // sends less, until what was sent before has arrived
    listening,  // hears how long the path takes without a queue of ours
  };

  void start(const RoundTrip& round);
  void keep(Instant now, const RoundTrip& round);
  void empty(const RoundTrip& round);
  void listen(Instant now, const RoundTrip& round);
  Duration latest_in_time() const;

  Phase phase_ = Phase::starting;
  std::uint32_t size_ = 32;
  double growth_ = 0;         // of the next step
  std::deque<double> rates_;  // of the latest round trips

  std::deque<Duration> paths_;  // what the path took each time we listened; at first the quickest answer
  Instant listened_{}, listen_next_{};
  double rate_heard_ = 0;          // when we listened last
  std::uint32_t size_before_ = 0;  // and of that time, too:
  Duration time_before_{};
};

}  // namespace zelto::rtc
