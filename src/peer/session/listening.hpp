#pragma once

#include "peer/session/peer_link.hpp"
#include "session/connection/live_connection.hpp"

namespace zelto::peer {

/// What a connection is for its features, from its open control channel on. The permissions come later.
session::LiveConnection make_live_connection(PeerLink& link, rtc::DataChannel control, wire::SessionRecordKeys keys);

/// Hands each record of the peer to whoever is there for it. Goes on until there are no more, or one is refused, with
/// an `EngineError`.
async::Awaitable<> listen(session::LiveConnection connection);

}  // namespace zelto::peer
