#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::host {

/// Does what the viewer of this connection asks for besides input: another display or quality, and host actions. What
/// it may not ask for ends the connection.
async::Awaitable<> follow_viewer_wishes(session::LiveConnection connection);

}  // namespace zelto::host
