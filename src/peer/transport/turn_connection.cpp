/*
 * Opens a TCP connection to a TURN server, with TLS on top when a context was given, and moves raw
 * bytes over it. `open` has to finish before any reading or writing, and each later call picks the
 * TLS stream if there is one, else the bare socket. Errors come back from Asio as values and pass
 * through one helper that turns them into exceptions.
 */
#include "peer/transport/turn_connection.hpp"

#include <openssl/ssl.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/buffer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "base/error.hpp"
#include "net/connect.hpp"
#include "net/tls_context.hpp"

namespace zelto::peer {
namespace {

using boost::asio::ip::tcp;
using Error = boost::system::error_code;

constexpr auto as_result = boost::asio::as_tuple(boost::asio::use_awaitable);

// Does nothing on success. The check for an abort comes before the throw, so an abort that it
// reports wins over the socket's error text.
async::Awaitable<> fail_on(Error error) {
  if (!error) co_return;
  co_await async::check_aborted();
  throw EngineError(error.message());
}

}  // namespace

TurnConnection::TurnConnection(const async::Executor& executor, TlsContext tls)
    : socket_(executor), context_(std::move(tls)) {
  // The TLS stream only refers to `socket_`, so the socket must be declared before it and outlive
  // it.
  if (context_) tls_.emplace(socket_, *context_);
}

async::Awaitable<> TurnConnection::open(const TurnStreamServer& server) {
  co_await connect(server);
  if (!tls_) co_return;
  // Has to precede the handshake, which is where the certificate is checked against the expected
  // host.
  net::expect_tls_host(tls_->native_handle(), server.host);
  const auto [error] = co_await tls_->async_handshake(boost::asio::ssl::stream_base::client, as_result);
  co_await fail_on(error);
}

async::Awaitable<> TurnConnection::connect(const TurnStreamServer& server) {
  auto connected = co_await net::connect_to_host(server.host, server.port);
  if (!connected && connected.error() == boost::asio::error::host_not_found) {
    throw EngineError("could not resolve to any address");
  }
  if (!connected) co_await fail_on(connected.error());
  // Assigned in place, so the TLS stream made in the constructor now works on the connected
  // socket.
  socket_ = *std::move(connected);
  Error error;
  socket_.set_option(tcp::no_delay(true), error);
  co_await fail_on(error);
}

async::Awaitable<std::size_t> TurnConnection::read_some(std::span<std::uint8_t> into) {
  const auto buffer = boost::asio::buffer(into.data(), into.size());
  const auto [error, size] = co_await (tls_ ? tls_->async_read_some(buffer, as_result)  //
                                            : socket_.async_read_some(buffer, as_result));
  // The end of the stream is an error here too, so it is thrown and not returned as a size of
  // zero.
  co_await fail_on(error);
  co_return size;
}

// Completes only when all bytes are written. The caller keeps them alive until then and starts no
// second write meanwhile, as the pieces of both could mix.
async::Awaitable<> TurnConnection::write(BytesView bytes) {
  const auto buffer = boost::asio::buffer(bytes.data(), bytes.size());
  const auto [error, size] = co_await (tls_ ? boost::asio::async_write(*tls_, buffer, as_result)
                                            : boost::asio::async_write(socket_, buffer, as_result));
  co_await fail_on(error);
}

async::Awaitable<> TurnConnection::end_writing() {
  if (tls_) {
    // Without this TLS would go on to wait for the other side's farewell.
    SSL_set_shutdown(tls_->native_handle(), SSL_RECEIVED_SHUTDOWN);
    const auto [error] = co_await tls_->async_shutdown(as_result);
    co_await fail_on(error);
  }
  Error error;
  // Closes the sending direction only, and after the TLS farewell, which still needs it.
  socket_.shutdown(tcp::socket::shutdown_send, error);
  co_await fail_on(error);
}

}  // namespace zelto::peer
