#pragma once

#include <deque>
#include <optional>

#include "rtc/transport_runtime.hpp"

namespace zelto::rtc {

/// Sends datagrams in order, and joins neighbours of one size and destination into one call of the socket.
class DatagramSender {
public:
  struct Refusal {
    Endpoint destination;
    SocketError error;
  };

  explicit DatagramSender(TransportUdpSocket& socket) : socket_(socket) {}

  /// The datagram may stay here until `flush`. False when there is no room: wait for `socket.room()` and offer it
  /// again.
  bool send(const Endpoint& destination, BytesView datagram);

  /// Sends what stayed here. False when there is no room: wait and call it again.
  bool flush();

  /// As a source the sender is ready once nothing stays here: `co_await race(sender, arrivals)`.
  using value_type = std::monostate;
  std::optional<std::monostate> try_take() { return flush() ? std::optional(std::monostate{}) : std::nullopt; }
  async::WatchList* watchers() { return &socket_.room(); }

  /// A destination that the socket would not send to.
  std::optional<Refusal> take_refusal();

private:
  bool joins(const Endpoint& destination, std::size_t size) const;

  TransportUdpSocket& socket_;
  Endpoint destination_;
  Bytes joined_;
  std::size_t segment_size_ = 0;
  std::deque<Refusal> refusals_;
};

}  // namespace zelto::rtc
