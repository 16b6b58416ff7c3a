#include "registration/computer/service_connection.hpp"

#include <fmt/format.h>

#include "async/within.hpp"
#include "net/proxy.hpp"
#include "platform/log.hpp"
#include "registration/computer/connection_failure.hpp"

namespace zelto::registration {
namespace {

using Cause = net::WebsocketEnd::Cause;

void log(const std::string& event) {
  platform::append_log_line("signaling", event);
}

std::string address_of(const net::Url& url) {
  return fmt::format("{}:{}", url.host().value_or(""), url.port_or_default());
}

std::optional<net::Url> choose_proxy(const net::Url& endpoint) {
  const auto text = net::proxy_for_connection_service(endpoint.host().value_or(""));
  return text ? net::http_proxy(*text) : std::nullopt;
}

ServiceConnection::value_type read_service_message(const net::WebsocketResult<net::WebsocketMessage>& frame) {
  if (!frame) {
    return tl::unexpected(frame.error().cause == Cause::stalled
                              ? session_error_from_message("Connection-service heartbeat reply timed out")
                              : connection_service_error_text(frame.error()));
  }
  if (!frame->is_text) {
    return tl::unexpected(final_session_error("The connection service sent an invalid message"));
  }
  auto message = wire::parse_server_message_text(as_text(frame->content));
  if (!message) return tl::unexpected(final_session_error("Invalid connection-service response"));
  return std::move(*message);
}

void throw_failed_write(const net::WebsocketResult<void>& written, const char* sentence_when_stalled) {
  if (written) return;
  if (written.error().cause == Cause::stalled) throw session_error_from_message(sentence_when_stalled);
  throw connection_service_error_text(written.error());
}

}  // namespace

std::optional<ServiceConnection::value_type> ServiceConnection::try_take() {
  const auto frame = websocket_.incoming().try_take();
  if (!frame) return std::nullopt;
  if (!*frame) return tl::unexpected(connection_service_error_text({Cause::disconnected}));
  return read_service_message(**frame);
}

async::Awaitable<> ServiceConnection::ping() {
  throw_failed_write(co_await websocket_.ping(), "Heartbeat write timed out");
}

async::Awaitable<> send_service_message(ServiceConnection& connection, wire::ClientMessage message) {
  throw_failed_write(co_await connection.websocket_.send(wire::encode_client_message(message)),
                     "Connection service write timed out");
}

async::Awaitable<ServiceConnection> connect_service_with_timeout(net::Url endpoint, Duration limit) {
  const auto proxy = choose_proxy(endpoint);
  log(proxy ? fmt::format("connecting to {} via HTTP proxy {}", address_of(endpoint), address_of(*proxy))
            : fmt::format("connecting direct to {}", address_of(endpoint)));
  auto websocket = co_await async::within(limit, net::Websocket::connect(std::move(endpoint), proxy));
  if (!websocket) throw session_error_from_message("Secure connection timed out");
  if (!*websocket) {
    if (websocket->error().cause == Cause::proxy_refused) log("HTTP proxy CONNECT rejected");
    throw connection_service_error_text(websocket->error());
  }
  co_return ServiceConnection(std::move(**websocket));
}

}  // namespace zelto::registration
