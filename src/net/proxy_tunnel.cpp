/*
 * Opens a way through an HTTP proxy on a socket that is already connected. open_tunnel sends the
 * text that tunnel_request builds, gathers the proxy's answer up to its blank line and lets
 * opens_tunnel judge it. Each failure ends with a cause of its own, and an empty result means that
 * the socket now leads to the target.
 */
#include "net/proxy_tunnel.hpp"

#include <fmt/format.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/buffer.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <string>

#include "base/encoding.hpp"
#include "net/percent.hpp"

namespace zelto::net {
namespace {

using Cause = WebsocketEnd::Cause;

constexpr std::size_t longest_answer = 8192;
constexpr auto as_result = boost::asio::as_tuple(boost::asio::use_awaitable);

}  // namespace

SecretText tunnel_request(const Url& proxy, std::string_view host, std::uint16_t port) {
  SecretText request(fmt::format("CONNECT {0}:{1} HTTP/1.1\r\nHost: {0}:{1}\r\n", host, port));
  if (!proxy.username().empty()) {
    SecretText credentials = percent_decode(proxy.username());
    credentials += ":";
    credentials += percent_decode(proxy.password());
    std::string encoded = to_base64(credentials.bytes(), Base64::standard);
    request += "Proxy-Authorization: Basic ";
    request += encoded;
    request += "\r\n";
    // A plain string, unlike the SecretText around it, so the encoded password is wiped by hand.
    wipe_container(encoded);
  }
  request += "\r\n";
  return request;
}

bool opens_tunnel(std::string_view answer) {
  if (!answer.ends_with("\r\n\r\n")) return false;
  const std::string_view status_line = answer.substr(0, answer.find_first_of("\r\n"));
  // Without a blank, find gives npos, and substr would throw for a start beyond the end.
  const std::size_t blank = std::min(status_line.find(' '), status_line.size());
  const std::string_view rest = status_line.substr(blank);
  // "HTTP/1.1 200 OK" leaves " 200 OK" and passes; " 2001" does not.
  return rest == " 200" || rest.starts_with(" 200 ");
}

async::Awaitable<std::optional<WebsocketEnd>> open_tunnel(boost::asio::ip::tcp::socket& socket, const Url& proxy,
                                                          const Url& target) {
  // A named local, because the buffer merely points into it while the write is suspended.
  const SecretText request = tunnel_request(proxy, target.host().value_or(""), target.port_or_default());
  const auto [write_error, written] =
      co_await async_write(socket, boost::asio::buffer(request.view().data(), request.size()), as_result);
  if (write_error) co_return WebsocketEnd{Cause::proxy_write_failed};

  // A byte at a time: what follows the answer belongs to the connection inside the tunnel.
  std::string answer;
  // An answer that reaches the limit without a blank line leaves the loop too, and then counts as
  // refused.
  while (!answer.ends_with("\r\n\r\n") && answer.size() < longest_answer) {
    char byte;
    const auto [error, count] = co_await socket.async_read_some(boost::asio::buffer(&byte, 1), as_result);
    if (error == boost::asio::error::eof) co_return WebsocketEnd{Cause::proxy_closed};
    if (error) co_return WebsocketEnd{Cause::proxy_read_failed};
    answer.push_back(byte);
  }
  if (!opens_tunnel(answer)) co_return WebsocketEnd{Cause::proxy_refused};
  co_return std::nullopt;
}

}  // namespace zelto::net
