#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::host {

/// Lets the viewer of this connection type and point on this computer, when the person here allowed it. Each packet is
/// answered once, in the order in which they came.
async::Awaitable<> take_remote_input(session::LiveConnection connection);

}  // namespace zelto::host
