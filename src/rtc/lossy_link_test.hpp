#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>
#include <random>

#include "base/bytes.hpp"
#include "base/clock.hpp"

namespace zelto::rtc {

/// How badly a link treats its datagrams. Shares are parts of one.
struct LinkFaults {
  double dropped = 0;
  double doubled = 0;
  Duration delay = {};
  Duration jitter = {};  // further delay, different for each datagram, so that they overtake each other
  Duration waver = {};   // further delay that changes at times, as over the air; datagrams keep their order
  Duration waver_period = std::chrono::milliseconds(20);
  double speed = 0;     // bytes a second; zero knows no limit
  Duration queue = {};  // the longest that a datagram waits for the line; later ones are lost
};

/// One direction of a network for tests: carries datagrams late, twice, out of order or not at all.
class LossyLink {
public:
  LossyLink(const LinkFaults& faults, std::uint32_t seed) : faults_(faults), random_(seed) {}

  void send(Instant now, BytesView datagram) {
    ++sent_;
    if (is_cut || chance(faults_.dropped) || sent_ == dropped_number) return;
    Instant departure = now;
    if (faults_.speed > 0) {
      if (line_free_ > now + faults_.queue) return;
      const std::chrono::duration<double> time(static_cast<double>(datagram.size()) / faults_.speed);
      line_free_ = std::max(line_free_, now) + std::chrono::duration_cast<Duration>(time);
      departure = line_free_;
    }
    if (faults_.waver > Duration{}) {
      if (departure >= next_change_) {
        wavering_ = share_of(faults_.waver);
        next_change_ = departure + faults_.waver_period;
      }
      departure = last_departure_ = std::max(last_departure_, departure + wavering_);
    }
    for (int copies = chance(faults_.doubled) ? 2 : 1; copies > 0; --copies) {
      under_way_.emplace(departure + faults_.delay + share_of(faults_.jitter), Bytes(datagram.begin(), datagram.end()));
    }
  }

  std::optional<Bytes> receive(Instant now) {
    if (under_way_.empty() || under_way_.begin()->first > now) return std::nullopt;
    return std::move(under_way_.extract(under_way_.begin()).mapped());
  }

  std::optional<Instant> next_arrival() const {
    return under_way_.empty() ? std::nullopt : std::optional(under_way_.begin()->first);
  }

  /// Somebody else sends so much that this long a queue stands before the line.
  void fill_queue(Instant now, Duration queue) { line_free_ = std::max(line_free_, now + queue); }

  std::size_t sent() const { return sent_; }

  bool is_cut = false;
  std::size_t dropped_number = 0;  // loses exactly this datagram, counted from one

private:
  Duration share_of(Duration most) {
    return std::chrono::duration_cast<Duration>(std::uniform_real_distribution<double>(0, 1)(random_) * most);
  }
  bool chance(double share) { return std::bernoulli_distribution(share)(random_); }

  LinkFaults faults_;
  std::mt19937 random_;
  std::multimap<Instant, Bytes> under_way_;
  std::size_t sent_ = 0;
  Instant line_free_;
  Duration wavering_{};
  Instant next_change_;
  Instant last_departure_;
};

}  // namespace zelto::rtc
