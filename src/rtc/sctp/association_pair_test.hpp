/*
 * Runs two associations against each other in one thread, on a test clock. pump() carries one
 * side's packets through its link to the other and sorts the events of both; run_until() does that
 * both ways, runs the timers and then moves the clock, until a condition holds or the time is
 * over. Nothing happens between these calls, so a test may reach into either end there.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rtc/lossy_link_test.hpp"
#include "rtc/sctp/association.hpp"
#include "support/test_clock.hpp"

namespace zelto::rtc {

/// Two associations over a bad link, in a time of their own: for tests and measurements.
class AssociationPair {
public:
  struct End {
    End(const LinkFaults& faults, std::uint32_t seed) : to_peer(faults, seed) {}

    template <class Event>
    std::size_t count() const {
      return std::ranges::count_if(events, [](const auto& event) { return std::holds_alternative<Event>(event); });
    }

    SctpAssociation association{[] {}};
    LossyLink to_peer;
    std::vector<SctpEvent> events;
    std::vector<DataChannel> arrived;
    std::size_t longest_packet = 0;
  };

  // The seeds differ by one, so that the two directions do not share one pattern of faults.
  explicit AssociationPair(test::TestClock& clock, const LinkFaults& faults = {}, std::uint32_t seed = 1)
      : active(faults, seed), passive(faults, seed + 1), clock_(clock) {}

  bool connect() {
    active.association.start(clock_.now(), DtlsRole::active);
    passive.association.start(clock_.now(), DtlsRole::passive);
    return run_until([&] { return active.count<SctpConnected>() == 1 && passive.count<SctpConnected>() == 1; });
  }

  void pump(End& from, End& to) {
    const Instant now = clock_.now();
    while (const auto packet = from.association.take_packet()) {
      from.longest_packet = std::max(from.longest_packet, packet->size());
      from.to_peer.send(now, *packet);
    }
    while (const auto packet = from.to_peer.receive(now)) to.association.on_packet(now, *packet);
    for (End* end : {&from, &to}) {
      while (auto event = end->association.take_event()) {
        if (auto* arrival = std::get_if<ChannelArrived>(&*event)) {
          end->arrived.push_back(std::move(arrival->channel));
        } else {
          end->events.push_back(std::move(*event));
        }
      }
    }
  }

  /// Lets the two talk until the condition holds or the time is over.
  template <class Condition>
  bool run_until(Condition condition, Duration limit = std::chrono::seconds(60)) {
    const Instant end = clock_.now() + limit;
    while (true) {
      const Instant now = clock_.now();
      // The second round carries what the timers and answers of the first produced, before time
      // moves on.
      for (int settled = 0; settled < 2; ++settled) {
        pump(active, passive);
        pump(passive, active);
        active.association.on_deadline(now);
        passive.association.on_deadline(now);
      }
      // Looked at before the limit, so the condition gets a last chance at the end, and a limit of
      // zero still gives one round.
      if (condition()) return true;
      if (now >= end) return false;
      Instant next = now + std::chrono::milliseconds(10);
      for (const End* side : {&active, &passive}) {
        if (const auto arrival = side->to_peer.next_arrival()) next = std::min(next, *arrival);
      }
      // Steps are about 10 ms at most, so timers run hardly later than that. An arrival not after
      // `now` would leave the clock standing, hence the microsecond.
      clock_.move_to(std::max(next, now + std::chrono::microseconds(1)));
    }
  }

  void run_for(Duration time) {
    run_until([] { return false; }, time);
  }

  static bool put(const DataChannel& channel, std::string_view message, bool is_text = false) {
    auto room = channel.room(message.size()).try_take();
    const BytesView bytes = as_bytes(message);
    return room && std::move(*room).send({bytes.begin(), bytes.end()}, is_text);
  }

  End active;
  End passive;

private:
  test::TestClock& clock_;
};

}  // namespace zelto::rtc
