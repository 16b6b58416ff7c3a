#include "net/line.hpp"

#include <openssl/ssl.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ssl/error.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "async/blocking.hpp"
#include "async/resolve.hpp"
#include "net/tls_roots.hpp"

namespace zelto::net {
namespace {

namespace ssl = boost::asio::ssl;

constexpr auto as_result = boost::asio::as_tuple(boost::asio::use_awaitable);

ssl::context client_context(X509_STORE* trusted) {
  ssl::context context(ssl::context::tls_client);
  SSL_CTX_set_min_proto_version(context.native_handle(), TLS1_2_VERSION);
  SSL_CTX_set1_cert_store(context.native_handle(), trusted);
  // What was received may hold a one-time code.
  SSL_CTX_set_options(context.native_handle(), SSL_OP_CLEANSE_PLAINTEXT);
  context.set_verify_mode(ssl::verify_peer);
  return context;
}

}  // namespace

async::Awaitable<bool> Line::connect(std::string host, std::uint16_t port) {
  for (const auto& address : co_await async::resolve(std::move(host))) {
    const auto [error] = co_await socket_.async_connect({address, port}, as_result);
    if (!error) co_return true;
    close();
    co_await async::check_aborted();
  }
  co_return false;
}

async::Awaitable<std::optional<WebsocketEnd>> Line::start_tls(std::string host) {
  const auto trusted = co_await async::blocking(load_trusted_roots);
  tls_.emplace(client_context(trusted.get()), socket_);
  SSL* const session = tls_->stream.native_handle();
  SSL_set1_host(session, host.c_str());
  boost::system::error_code no_address;
  boost::asio::ip::make_address(host, no_address);
  if (no_address) SSL_set_tlsext_host_name(session, host.c_str());

  const auto [error] = co_await tls_->stream.async_handshake(ssl::stream_base::client, as_result);
  if (!error) co_return std::nullopt;
  const bool is_refusal = error.category() == boost::asio::error::get_ssl_category();
  co_return WebsocketEnd{is_refusal ? WebsocketEnd::Cause::untrusted : WebsocketEnd::Cause::disconnected};
}

void Line::close() {
  boost::system::error_code ignored;
  socket_.close(ignored);
}

}  // namespace zelto::net
