#pragma once

#include <cstdint>
#include <vector>

#include "rtc/rtp/serial.hpp"

namespace zelto::rtc {

/// Remembers which of the latest packets of a stream arrived: it finds the missing ones and refuses second copies.
class ArrivalLog {
public:
  /// `history` tells how many of the newest numbers are worth asking for.
  explicit ArrivalLog(std::size_t history)
      : history_(static_cast<std::int64_t>(history)), states_(history + late_packets, given_up) {}

  /// False for a packet that was here before.
  bool add(std::uint16_t sequence);

  bool is_complete() const { return wanted_ == 0; }
  /// Whether a packet is missing that was never asked for.
  bool has_new_gap() const { return never_asked_for_ != 0; }

  /// Appends the numbers to ask for now, oldest first. Each is asked for a limited number of times.
  void take_requests(std::vector<std::uint16_t>& numbers, bool only_new = false);

private:
  /// Repairs may arrive when as many packets have followed the history. Beyond that, copies are not told apart.
  static constexpr std::size_t late_packets = 4096;

  // States below `given_up` count the requests made for a missing packet.
  static constexpr std::uint8_t given_up = 10;
  static constexpr std::uint8_t arrived = 11;

  std::uint8_t& state(std::int64_t number) { return states_[static_cast<std::size_t>(number) % states_.size()]; }
  void set_state(std::int64_t number, std::uint8_t value);
  void advance_to(std::int64_t number);

  std::int64_t history_;
  std::vector<std::uint8_t> states_;  // of the newest packets, by number
  std::size_t wanted_ = 0;            // how many of them are worth asking for
  std::size_t never_asked_for_ = 0;   // and how many of these are new
  SerialExtender extender_;
  std::int64_t highest_ = -1;
};

}  // namespace zelto::rtc
