#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <optional>
#include <string_view>

#include "async/awaitable.hpp"
#include "base/secret.hpp"
#include "net/url.hpp"
#include "net/websocket_end.hpp"

namespace zelto::net {

/// What asks the proxy for a way to `host` (a name or address as it stands in a URL) and `port`.
SecretText tunnel_request(const Url& proxy, std::string_view host, std::uint16_t port);

/// True when the proxy's answer, up to its blank line, opens the way.
bool opens_tunnel(std::string_view answer);

/// Asks the proxy at the other end of `socket` for a way to the host of `target`. Nothing when it is open.
async::Awaitable<std::optional<WebsocketEnd>> open_tunnel(boost::asio::ip::tcp::socket& socket, const Url& proxy,
                                                          const Url& target);

}  // namespace zelto::net
