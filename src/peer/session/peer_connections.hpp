#pragma once

#include "session/peer_launcher.hpp"

namespace zelto::peer {

/// Carries the sessions of an engine to their peers.
class PeerConnections : public session::PeerLauncher {
public:
  session::PreparedConnection launch_peer_connection(const session::EngineCore& core,
                                                     const session::SessionPermit& permit, wire::IceLease lease,
                                                     bool force_relay) override;
  void launch_colleague_connection(session::PeerSessionStart start) override;
};

}  // namespace zelto::peer
