#pragma once

#include <vector>

#include "rtc/ice/server.hpp"
#include "wire/service_records.hpp"

namespace zelto::peer {

/// Whether a session may only use relays: when its caller, the environment or this computer's preference wants it.
bool relay_only_enabled(bool is_demanded, bool is_preferred);

/// Whether relays may only be reached over TCP and TLS. This has a meaning for sessions that use relays only.
bool turn_tcp_only();

/// Checks the servers of a lease and gives them to the WebRTC stack. Where direct ways are wanted too, each TURN server
/// also tells how it sees this computer. Throws a `TransportError`.
std::vector<rtc::ice::Server> prepare_ice_servers(const std::vector<wire::IceServer>& servers, bool relay_only);

/// Only those relays that are reached over TCP or TLS. Throws an `EngineError` for URLs that are none.
std::vector<wire::IceServer> turn_tcp_servers(const std::vector<wire::IceServer>& servers);

}  // namespace zelto::peer
