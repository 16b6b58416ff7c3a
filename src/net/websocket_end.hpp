#pragma once

#include <cstdint>

namespace zelto::net {

/// Why a websocket never opened, or how it ended.
struct WebsocketEnd {
  enum class Cause {
    proxy_unreachable,
    proxy_write_failed,
    proxy_read_failed,
    proxy_closed,
    proxy_refused,
    untrusted,     // TLS found no common ground, or the certificate is none of ours
    refused,       // by an HTTP answer: `code` is its status
    disconnected,  // no address, no connection, or a broken one
    invalid,       // what came breaks the protocol or its limits
    stalled,       // the other side takes nothing any more
    closed,        // by a close frame: `code` is its code, 0 for none
  };

  Cause cause;
  std::uint16_t code = 0;

  bool operator==(const WebsocketEnd&) const = default;
};

}  // namespace zelto::net
