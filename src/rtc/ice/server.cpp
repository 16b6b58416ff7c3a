/*
 * Turns configured URL texts into scheme, host, port and transport, and throws at the first one
 * that does not fit. The scheme sets the defaults, the query is cut off, then host and optional
 * port are read. The query is evaluated last, because it may override the transport. The small
 * helpers report failure by their return value, which the URL parser turns into an `EngineError`.
 */
#include "rtc/ice/server.hpp"

#include <boost/asio/ip/address_v6.hpp>
#include <charconv>
#include <optional>
#include <string_view>

#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::rtc::ice {
namespace {

std::optional<Scheme> parse_scheme(std::string_view text) {
  if (equal_ignoring_ascii_case(text, "stun")) return Scheme::stun;
  if (equal_ignoring_ascii_case(text, "stuns")) return Scheme::stuns;
  if (equal_ignoring_ascii_case(text, "turn")) return Scheme::turn;
  if (equal_ignoring_ascii_case(text, "turns")) return Scheme::turns;
  return std::nullopt;
}

std::optional<std::uint16_t> parse_port(std::string_view text) {
  std::uint16_t port = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
  // The end must be reached, or "80x" would pass as 80. An empty text and 65536 already fail in
  // from_chars, which takes no plus sign either.
  if (error != std::errc{} || end != text.data() + text.size() || port == 0) return std::nullopt;
  return port;
}

bool is_host_name(std::string_view text) {
  constexpr std::string_view delimiters = "/?#@[]\\:%\"<>";
  return !text.empty() && std::ranges::none_of(text, [&](char c) {
    // Without the cast, bytes from 0x80 on would be negative where char is signed, and would be
    // refused as if they were control characters.
    return static_cast<unsigned char>(c) <= ' ' || c == 0x7f || delimiters.find(c) != std::string_view::npos;
  });
}

bool is_ipv6(std::string_view text) {
  boost::system::error_code error;
  boost::asio::ip::make_address_v6(std::string(text), error);
  // An address with a zone, as in "fe80::1%eth0", is refused.
  return !error && text.find('%') == std::string_view::npos;
}

ServerUrl parse_url(std::string_view text) {
  const std::size_t colon = text.find(':');
  const auto scheme = parse_scheme(text.substr(0, colon));
  // Without a colon the whole text was tried as a scheme, so a bare "stun" gets this far and must
  // be refused here.
  if (colon == std::string_view::npos || !scheme) throw EngineError("ICE server URL with an unknown scheme");
  text.remove_prefix(colon + 1);
  const bool is_secure = *scheme == Scheme::stuns || *scheme == Scheme::turns;
  ServerUrl url{
      *scheme, {}, static_cast<std::uint16_t>(is_secure ? 5349 : 3478), is_secure ? Transport::tcp : Transport::udp};

  const std::size_t question = text.find('?');
  std::string_view query = question == std::string_view::npos ? "" : text.substr(question + 1);
  text = text.substr(0, question);

  std::optional<std::string_view> port;
  if (text.starts_with('[')) {
    const std::size_t bracket = text.find(']');
    // A missing bracket leaves the host empty, which fails the next check before the bracket's
    // position is used again.
    url.host = text.substr(1, bracket == std::string_view::npos ? 0 : bracket - 1);
    if (!is_ipv6(url.host)) throw EngineError("ICE server URL with an invalid host");
    text.remove_prefix(bracket + 1);
    if (text.starts_with(':')) port = text.substr(1);
    if (!text.empty() && !port) throw EngineError("ICE server URL with an invalid port");
  } else {
    // The first colon ends the host, so an IPv6 address without brackets fails at its port:
    // "2001:db8::1" gives the port "db8::1".
    const std::size_t end = text.find(':');
    url.host = text.substr(0, end);
    if (!is_host_name(url.host)) throw EngineError("ICE server URL with an invalid host");
    if (end != std::string_view::npos) port = text.substr(end + 1);
  }
  if (port) {
    const auto number = parse_port(*port);
    if (!number) throw EngineError("ICE server URL with an invalid port");
    url.port = *number;
  }

  while (!query.empty()) {
    const std::size_t end = std::min(query.find('&'), query.size());
    const std::string_view parameter = query.substr(0, end);
    // The cap matters for the last parameter, which no "&" follows. With "transport=udp&x=1", 14
    // characters go first, then the remaining 3.
    query.remove_prefix(std::min(end + 1, query.size()));
    constexpr std::string_view name = "transport=";
    // Other parameters are ignored; of several transports the last one wins.
    if (!parameter.starts_with(name)) continue;
    const std::string_view transport = parameter.substr(name.size());
    if (equal_ignoring_ascii_case(transport, "udp")) {
      url.transport = Transport::udp;
    } else if (equal_ignoring_ascii_case(transport, "tcp")) {
      url.transport = Transport::tcp;
    } else {
      throw EngineError("ICE server URL with an unknown transport");
    }
  }
  return url;
}

}  // namespace

std::vector<ServerUrl> parse_urls(const Server& server) {
  std::vector<ServerUrl> urls;
  urls.reserve(server.urls.size());
  for (const std::string& text : server.urls) {
    urls.push_back(parse_url(text));
    // Plain STUN URLs pass without credentials, even beside relays in the same list.
    if (urls.back().is_relay() && (server.username.empty() || server.credential.empty())) {
      throw EngineError("TURN server without username or credential");
    }
  }
  return urls;
}

}  // namespace zelto::rtc::ice
