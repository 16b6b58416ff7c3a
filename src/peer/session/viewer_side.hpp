#pragma once

#include <memory>
#include <optional>

#include "peer/session/peer_link.hpp"
#include "peer/transport/ready_transport.hpp"

namespace zelto::peer {

/// Shows the host's screen at this computer. The offer for the host may have been made before. Goes on until something
/// fails, with an `EngineError`.
async::Awaitable<> run_viewer_side(std::shared_ptr<PeerLink> link, std::optional<ViewerOffer> offer);

}  // namespace zelto::peer
