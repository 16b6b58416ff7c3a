#pragma once

#include <memory>

#include "peer/session/peer_link.hpp"
#include "platform/seat.hpp"

namespace zelto::peer {

/// Shows this computer's screen to the viewer. Goes on until something fails, with an `EngineError`.
async::Awaitable<> run_host_side(std::shared_ptr<PeerLink> link, std::shared_ptr<platform::Seat> seat);

}  // namespace zelto::peer
