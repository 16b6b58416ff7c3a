#pragma once

#include <optional>
#include <tl/expected.hpp>

#include "async/awaitable.hpp"
#include "async/race.hpp"
#include "base/session_error.hpp"
#include "net/websocket.hpp"
#include "wire/client_message.hpp"
#include "wire/server_message.hpp"

namespace zelto::registration {

/// The open line to the connection service: a source of its messages, and in the end of the reason why there are no
/// more. So it can stand in a race beside timers and queues, and a wait for it can be given up. Everything else in this
/// room throws its `SessionError`.
class ServiceConnection {
public:
  using value_type = tl::expected<wire::ServerMessage, SessionError>;

  explicit ServiceConnection(net::Websocket websocket) : websocket_(std::move(websocket)) {}

  std::optional<value_type> try_take();
  async::WatchList* watchers() { return websocket_.incoming().watchers(); }

  /// When the service gave the last sign of life, be it a message or a ping.
  BootInstant last_heard() const { return websocket_.last_heard(); }
  /// When it answered a ping.
  BootInstant last_answered() const { return websocket_.last_answered(); }

  /// Asks for such a sign. Throws a `SessionError`.
  async::Awaitable<> ping();

  /// Takes leave of the service, in two seconds at most. Dropping the connection breaks it off without a word.
  async::Task<> say_goodbye() && { return std::move(websocket_).say_goodbye(); }

private:
  friend async::Awaitable<> send_service_message(ServiceConnection& connection, wire::ClientMessage message);

  net::Websocket websocket_;
};

/// Throws a `SessionError` when the message could not leave.
async::Awaitable<> send_service_message(ServiceConnection& connection, wire::ClientMessage message);

/// Opens the line, through a proxy where the environment names one. Throws a `SessionError` when that fails.
async::Awaitable<ServiceConnection> connect_service_with_timeout(net::Url endpoint,
                                                                 Duration limit = std::chrono::seconds(12));

}  // namespace zelto::registration
