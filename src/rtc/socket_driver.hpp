#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/notifier.hpp"
#include "async/queue.hpp"
#include "async/task.hpp"
#include "rtc/datagram_sender.hpp"
#include "rtc/protocol_stack.hpp"
#include "rtc/transport_runtime.hpp"

namespace zelto::rtc {

/// What other threads want of a connection, on its way to the reactor.
class ReactorInbox {
public:
  using Command = std::function<void(ProtocolStack&, Instant now)>;

  ReactorInbox();

  /// False when the connection is gone.
  bool send(Command command);
  /// Makes the reactor look what there is to do.
  void ring() { bell_.notify(); }

private:
  friend class SocketDriver;

  async::Notifier bell_;
  async::QueueSender<Command> sender_;
  async::QueueReceiver<Command> receiver_;
};

/// Moves datagrams between the layers of a connection and its socket, and keeps their time.
class SocketDriver {
public:
  using Listener = std::function<void(const ProtocolStack&, ProtocolStack::Event)>;

  SocketDriver(std::shared_ptr<TransportRuntime> runtime, std::unique_ptr<TransportUdpSocket> socket,
               std::unique_ptr<ProtocolStack> stack, std::shared_ptr<ReactorInbox> inbox, Listener listener);
  /// Says goodbye to the peer if that has not been done, as far as it goes without waiting.
  ~SocketDriver();
  SocketDriver(const SocketDriver&) = delete;
  SocketDriver& operator=(const SocketDriver&) = delete;

  /// Returns when the connection is over.
  async::Awaitable<> run();

private:
  void take_in(Received received, std::span<std::uint8_t> storage);
  void obey();
  bool send_all();
  void tell_events();

  const std::shared_ptr<TransportRuntime> runtime_;
  const std::unique_ptr<TransportUdpSocket> socket_;
  const std::unique_ptr<ProtocolStack> stack_;
  const std::shared_ptr<ReactorInbox> inbox_;
  const Listener listener_;

  DatagramSender sender_;
  std::optional<stun::Outgoing> held_;  // the socket had no room for it
  std::vector<async::Task<>> lookups_;
};

}  // namespace zelto::rtc
