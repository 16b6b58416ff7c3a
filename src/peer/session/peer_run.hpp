#pragma once

#include <optional>

#include "peer/transport/ready_transport.hpp"
#include "session/peer_launcher.hpp"

namespace zelto::peer {

/// Carries one connection of a session from its transport to its end, and reports that end to the registration. What
/// was prepared is the viewer's.
async::Awaitable<> run_connection(session::PeerSessionStart start, std::optional<PreparedTransport> prepared = {});

}  // namespace zelto::peer
