#pragma once

#include <memory>

#include "peer/session/viewer_screen.hpp"
#include "session/connection/live_connection.hpp"

namespace zelto::peer {

// Tasks of a viewer beside its pictures.

/// Shows the application how the pictures come. With the first one this connection has taken over from the one that it
/// replaces.
async::Awaitable<> publish_flow(std::shared_ptr<PeerLink> link, std::shared_ptr<ViewerScreen> screen,
                                session::LiveConnection connection);

/// Asks a silent host for a picture, and in the end gives it up.
async::Awaitable<> watch_over_host(std::shared_ptr<PeerLink> link, std::shared_ptr<ViewerScreen> screen,
                                   session::LiveConnection connection);

}  // namespace zelto::peer
