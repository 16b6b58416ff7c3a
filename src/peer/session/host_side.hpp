#pragma once

#include <memory>

#include "media/session_mirror.hpp"
#include "peer/session/peer_link.hpp"
#include "platform/seat.hpp"

namespace zelto::peer {

/// Where a host's pictures come from.
struct HostSources {
  std::shared_ptr<platform::Seat> seat;
  std::shared_ptr<media::SessionMirrors> mirrors;
};

/// Shows this computer's screen to the viewer, or to a colleague who watches beside it. Goes on until something fails,
/// with an `EngineError`.
async::Awaitable<> run_host_side(std::shared_ptr<PeerLink> link, HostSources sources);

}  // namespace zelto::peer
