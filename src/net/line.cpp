#include "net/line.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ssl/error.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "async/blocking.hpp"
#include "net/connect.hpp"
#include "net/tls_context.hpp"
#include "net/tls_roots.hpp"

namespace zelto::net {
namespace {

namespace ssl = boost::asio::ssl;

constexpr auto as_result = boost::asio::as_tuple(boost::asio::use_awaitable);

}  // namespace

async::Awaitable<bool> Line::connect(std::string host, std::uint16_t port) {
  auto connected = co_await connect_to_host(std::move(host), port);
  if (connected) socket_ = *std::move(connected);
  co_return connected.has_value();
}

async::Awaitable<std::optional<WebsocketEnd>> Line::start_tls(std::string host) {
  const auto trusted = co_await async::blocking(load_trusted_roots);
  tls_.emplace(tls_client_context(trusted.get()), socket_);
  expect_tls_host(tls_->stream.native_handle(), host);
  const auto [error] = co_await tls_->stream.async_handshake(ssl::stream_base::client, as_result);
  if (!error) co_return std::nullopt;
  const bool is_refusal = error.category() == boost::asio::error::get_ssl_category();
  co_return WebsocketEnd{is_refusal ? WebsocketEnd::Cause::untrusted : WebsocketEnd::Cause::disconnected};
}

void Line::close() {
  boost::system::error_code ignored;
  // Another process may still hold the socket, and closing it here alone would keep the line open.
  socket_.shutdown(Socket::shutdown_both, ignored);
  socket_.close(ignored);
}

}  // namespace zelto::net
