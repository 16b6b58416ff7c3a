#pragma once

#include <memory>

#include "peer/session/peer_link.hpp"

namespace zelto::peer {

/// Shows this computer's screen to the viewer, or to a colleague who watches beside it. Goes on until something fails,
/// with an `EngineError`.
async::Awaitable<> run_host_side(std::shared_ptr<PeerLink> link);

}  // namespace zelto::peer
