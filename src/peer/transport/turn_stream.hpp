#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <optional>
#include <string>

#include "async/cell.hpp"
#include "async/notifier.hpp"
#include "async/queue.hpp"
#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "peer/transport/turn_connection.hpp"
#include "rtc/transport_runtime.hpp"

namespace zelto::peer {

/// A TURN server behind a connection, and the address under which the WebRTC stack knows it.
struct StreamTurnEndpoint {
  TurnStreamServer server;
  rtc::Endpoint mapped_address;
  Duration start_delay{};  // time for the servers that answer over UDP
};

/// A datagram that came over a connection.
struct StreamDatagram {
  Bytes contents;
  rtc::Endpoint source;
};

enum class StreamProtocol { none, tcp, tls };

/// What the sockets and connections of one transport know of each other.
struct StreamTurnActivity {
  std::atomic<bool> has_received_udp = false;
  std::atomic<StreamProtocol> latest_connection = StreamProtocol::none;
};

/// What a socket shares with its connections, which outlive it until their last frames are written.
struct StreamSocket {
  rtc::TransportUdpSocket* udp = nullptr;  // none once the socket is gone
  async::QueueSender<StreamDatagram> received;
  std::shared_ptr<StreamTurnActivity> activity;
};

/// Carries the datagrams between one socket and one TURN server over a connection. It connects once at most; when it
/// has ended, its server is out of reach for this socket.
class TurnStream {
public:
  static constexpr std::size_t capacity = 512;  // frames that wait to be written

  /// On the executor of the socket, where everything here happens but `stop` and `has_ended`.
  static std::shared_ptr<TurnStream> start(const async::Executor& executor, StreamTurnEndpoint endpoint,
                                           std::shared_ptr<StreamSocket> socket);

  const rtc::Endpoint& mapped_address() const { return endpoint_.mapped_address; }

  /// Takes all datagrams or none.
  rtc::SendResult try_send(const rtc::Transmit& transmit);

  /// Lets the stream write what is queued, and end.
  void stop() { stop_.notify(); }
  const async::Cell<bool>& has_ended() const { return has_ended_; }

private:
  TurnStream(StreamTurnEndpoint endpoint, std::shared_ptr<StreamSocket> socket, async::QueueSender<Bytes> outgoing)
      : endpoint_(std::move(endpoint)), socket_(std::move(socket)), outgoing_(std::move(outgoing)) {}

  static async::Awaitable<> work(std::shared_ptr<TurnStream> stream, async::QueueReceiver<Bytes> outgoing);
  async::Awaitable<> run(async::QueueReceiver<Bytes>& outgoing);
  /// Nothing when the stream is not needed after all.
  async::Awaitable<std::shared_ptr<TurnConnection>> connect();
  async::Awaitable<> drain(TurnConnection& connection, async::QueueReceiver<Bytes>& outgoing);
  void wake_senders();
  void finish(rtc::SocketError reason);

  const StreamTurnEndpoint endpoint_;
  const std::shared_ptr<StreamSocket> socket_;
  async::QueueSender<Bytes> outgoing_;
  bool senders_wait_ = false;
  std::optional<rtc::SocketError> end_;
  async::Notifier stop_;
  async::Cell<bool> has_ended_{false};
};

}  // namespace zelto::peer
