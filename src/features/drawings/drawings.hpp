#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// On the host: shows the person there what the viewer draws, and where it points.
async::Awaitable<> show_drawings(session::LiveConnection connection);

/// On the viewer: brings the application's drawings to the host.
async::Awaitable<> send_drawings(session::LiveConnection connection);

}  // namespace zelto::features
