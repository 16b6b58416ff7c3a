#pragma once

#include <cstddef>
#include <optional>
#include <tl/expected.hpp>

#include "async/awaitable.hpp"
#include "async/cell.hpp"
#include "async/one_shot.hpp"
#include "async/queue.hpp"
#include "async/task.hpp"
#include "base/clock.hpp"
#include "base/secret.hpp"
#include "net/url.hpp"
#include "net/websocket_end.hpp"

namespace zelto::net {

template <class T>
using WebsocketResult = tl::expected<T, WebsocketEnd>;

struct WebsocketMessage {
  SecretBytes content;
  bool is_text = true;
};

struct WebsocketSettings {
  std::size_t largest_message = 65'536;
  /// How long a message, a ping or the answer to one may take to leave.
  Duration write_limit = std::chrono::seconds(5);
};

/// An open websocket. One task owns the connection and reads from it for as long as it lives, since a read that is
/// given up would ruin it. Every wait here can be given up at any time.
///
/// Dropping it ends the connection at once.
class Websocket {
public:
  /// Through the proxy, if there is one. It waits without a limit of its own.
  static async::Awaitable<WebsocketResult<Websocket>> connect(Url url, std::optional<Url> proxy,
                                                              WebsocketSettings settings = {});

  /// A source of what arrives, with the end as its last item. One message at a time waits here, so that a slow taker
  /// slows the other side down. Pings are answered unseen.
  async::QueueReceiver<WebsocketResult<WebsocketMessage>>& incoming() { return incoming_; }

  /// When anything came last, pings and their answers included.
  BootInstant last_heard() const { return heard_.get().anything; }

  /// When a ping was answered last: what was sent before it has arrived.
  BootInstant last_answered() const { return heard_.get().answer; }

  /// Sends a text, or says why it could not leave. A wait that is given up does not take the text back.
  async::Awaitable<WebsocketResult<void>> send(SecretText text);
  async::Awaitable<WebsocketResult<void>> ping();

  /// Takes leave with a close frame. The task ends soon in any case; it can be detached.
  async::Task<> say_goodbye() &&;

private:
  class Owner;

  struct Heard {
    BootInstant anything;
    BootInstant answer;
  };

  struct Outgoing {
    enum class Kind { text, ping, goodbye };
    Kind kind;
    SecretText text = {};
    async::Reply<WebsocketResult<void>> reply = {};
  };

  Websocket() = default;
  async::Awaitable<WebsocketResult<void>> send(Outgoing outgoing);

  async::Cell<Heard> heard_;
  async::QueueReceiver<WebsocketResult<WebsocketMessage>> incoming_;
  async::QueueSender<Outgoing> outgoing_;
  async::Task<> owner_;
};

}  // namespace zelto::net
