#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "async/awaitable.hpp"
#include "base/bytes.hpp"

namespace zelto::peer {

using TlsContext = std::shared_ptr<boost::asio::ssl::context>;

/// A TURN server that is reached over a connection.
struct TurnStreamServer {
  std::string host;  // an IPv6 address stands without its brackets
  std::uint16_t port = 0;
  TlsContext tls;  // none: TCP alone
};

/// The connection to a TURN server. Failures are thrown as `EngineError`. One task may read while another one writes.
class TurnConnection {
public:
  TurnConnection(const async::Executor& executor, TlsContext tls);

  async::Awaitable<> open(const TurnStreamServer& server);

  /// Waits for bytes and tells how many came.
  async::Awaitable<std::size_t> read_some(std::span<std::uint8_t> into);
  async::Awaitable<> write(BytesView bytes);
  /// Tells the server that nothing more will come.
  async::Awaitable<> end_writing();

private:
  using Socket = boost::asio::ip::tcp::socket;

  async::Awaitable<> connect(const TurnStreamServer& server);

  Socket socket_;
  TlsContext context_;
  std::optional<boost::asio::ssl::stream<Socket&>> tls_;
};

}  // namespace zelto::peer
