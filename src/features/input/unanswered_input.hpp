#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "async/cell.hpp"
#include "session/view/session_link.hpp"

namespace zelto::features {

/// The input packets that the host has yet to answer. It does so in their order, and also for those whose sender has
/// given up waiting: they keep their place.
class UnansweredInput {
public:
  struct Packet {
    Instant deadline;
    async::Reply<session::InputRequest::Answer> answer;  // empty once the sender has got one
    std::optional<wire::InputEvent> vital;               // what the host must get, be it by another connection
  };

  void add(Packet packet) { packets_.push_back(std::move(packet)); }

  /// Takes the host's next answer.
  void resolve(bool posted) {
    require(!packets_.empty(), "Unexpected input acknowledgment");
    if (packets_.front().answer) packets_.front().answer.send(posted);
    packets_.pop_front();
    answers_.update([](std::uint64_t& count) { ++count; });
  }

  void expire(Instant now) {
    for (Packet& packet : packets_) {
      if (packet.deadline > now || !packet.answer) continue;
      packet.answer.send(tl::unexpected(EngineError("The remote computer did not confirm this input in time")));
    }
  }

  /// What the host must get and may never get by this connection, in order. Gives each once.
  std::vector<wire::InputEvent> take_vital() {
    std::vector<wire::InputEvent> events;
    for (Packet& packet : packets_) {
      if (auto event = std::exchange(packet.vital, std::nullopt)) events.push_back(std::move(*event));
    }
    return events;
  }

  std::size_t size() const { return packets_.size(); }

  bool is_awaited() const { return std::ranges::any_of(packets_, has_asker); }

  /// When the next sender has waited long enough.
  Instant next_deadline() const {
    Instant next = Instant::max();
    for (const Packet& packet : packets_) {
      if (has_asker(packet)) next = std::min(next, packet.deadline);
    }
    return next;
  }

  /// Tells of each answer.
  async::CellReader<std::uint64_t> answers() const { return answers_.changes(); }

private:
  static bool has_asker(const Packet& packet) { return static_cast<bool>(packet.answer); }

  std::deque<Packet> packets_;
  async::Cell<std::uint64_t> answers_;
};

}  // namespace zelto::features
