#pragma once

#include "base/clock.hpp"

namespace zelto::rtc::ice {

enum class TransportPolicy { all, relay };

/// The waits and limits of an agent.
struct Settings {
  TransportPolicy policy = TransportPolicy::all;

  Duration check_interval = std::chrono::milliseconds(200);
  int most_requests = 7;  // in a row to one address; after them it is only asked at the pace of keep-alives

  /// How long after the first check a pair must wait for a better one, by the kind of its weaker end.
  Duration host_wait{};
  Duration server_reflexive_wait = std::chrono::milliseconds(500);
  Duration peer_reflexive_wait = std::chrono::seconds(1);
  Duration relayed_wait = std::chrono::seconds(2);

  Duration keep_alive_interval = std::chrono::seconds(2);
  Duration disconnected_after = std::chrono::seconds(5);  // of silence
  Duration failed_after = std::chrono::seconds(25);       // of being disconnected
};

}  // namespace zelto::rtc::ice
