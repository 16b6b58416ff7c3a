#pragma once

#include <cstdint>

namespace zelto::rtc {

/// `connected`: datagrams pass and are encrypted. `failed`: the path is lost for good, or the peer is not who its
/// description says. `closed`: either side closed the connection.
enum class PeerConnectionState : std::uint8_t {
  unspecified,
  fresh,
  connecting,
  connected,
  disconnected,
  failed,
  closed,
};

}  // namespace zelto::rtc
