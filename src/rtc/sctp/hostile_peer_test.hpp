/*
 * Joins an association to a bare SctpSocket in memory, under a clock that moves when told. The
 * constructor starts the association and exchanges the first packets; after that, exchange()
 * delivers what is pending and pass() lets time go by.
 */
#pragma once

#include <optional>

#include "rtc/sctp/association.hpp"
#include "rtc/sctp/chunks.hpp"
#include "support/test_clock.hpp"

namespace zelto::rtc {

/// For tests: an association whose peer keeps no rule about channels, and sends whatever it is told.
struct HostilePeer {
  HostilePeer() {
    association.start(clock.now(), DtlsRole::active);
    exchange();
  }

  /// Lets both hear all that the other has said.
  void exchange() {
    for (bool has_moved = true; has_moved;) {
      has_moved = false;
      while (const auto packet = association.take_packet()) {
        // A deaf peer loses the whole packet, along with any other chunks in it. It still counts
        // as moved, since it was taken.
        if (!is_deaf || !has_data(*packet)) peer.on_packet(clock.now(), *packet);
        has_moved = true;
      }
      while (const auto packet = peer.take_packet()) {
        association.on_packet(clock.now(), *packet);
        has_moved = true;
      }
      while (peer.is_open() && peer.receive()) continue;
    }
  }

  void pass(Duration time, Duration step = std::chrono::milliseconds(10)) {
    for (const Instant end = clock.now() + time; clock.now() < end;) {
      // The last step is cut to fit: 25 ms pass as 10, 10 and 5.
      clock.move_to(std::min(end, clock.now() + step));
      association.on_deadline(clock.now());
      peer.on_time(clock.now());
      exchange();
    }
  }

  // Hands the message to the peer's socket; exchange() or pass() has to follow to deliver it.
  void send(std::uint16_t stream, std::size_t size, MessageKind kind = MessageKind::binary) {
    peer.send({.stream = stream, .is_unordered = false, .kind = kind, .bytes = Bytes(size, 'x')});
  }

  bool is_deaf = false;  // hears no message

  // Stands before `peer`, whose initializer reads the time.
  test::TestClock clock;
  SctpAssociation association{[] {}};
  SctpSocket peer{clock.now(), 5000, 5000, [] {}};

private:
  static bool has_data(BytesView packet) {
    bool found = false;
    for_each_chunk(packet, [&](ChunkType type, BytesView, BytesView) { found |= type == ChunkType::data; });
    return found;
  }
};

}  // namespace zelto::rtc
