#pragma once

#include <cstddef>
#include <optional>

#include "base/clock.hpp"

namespace zelto::rtc {

/// What a connection does by itself around the packets of its tracks, and how often. Each part is off until it is set.
struct Interceptors {
  /// Tells the sender of counted packets when they arrived.
  std::optional<Duration> arrival_feedback;
  std::optional<Duration> receiver_reports;
  std::optional<Duration> sender_reports;
  /// Asks for the packets that are missing among the last `nack_history` of a stream.
  std::optional<Duration> nacks;
  std::size_t nack_history = 512;
  /// How many packets are kept to be sent again when the peer asks for them.
  std::size_t nack_buffer = 0;
};

}  // namespace zelto::rtc
