#pragma once

#include <functional>
#include <memory>

#include "media/session_mirror.hpp"
#include "platform/seat.hpp"
#include "session/peer_launcher.hpp"

namespace zelto::peer {

/// Carries the sessions of an engine to their peers.
class PeerConnections : public session::PeerLauncher {
public:
  using FindSeat = std::function<std::shared_ptr<platform::Seat>()>;

  /// `find_seat` tells where the screen is that this computer shares. It may block.
  explicit PeerConnections(FindSeat find_seat = platform::this_seat) : find_seat_(std::move(find_seat)) {}

  session::PreparedConnection launch_peer_connection(const session::EngineCore& core,
                                                     const session::SessionPermit& permit, wire::IceLease lease,
                                                     bool force_relay) override;
  void launch_colleague_connection(session::PeerSessionStart start) override;

private:
  const FindSeat find_seat_;
  const std::shared_ptr<media::SessionMirrors> mirrors_ = std::make_shared<media::SessionMirrors>();
};

}  // namespace zelto::peer
