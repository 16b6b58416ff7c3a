#pragma once

#include "session/live_connection.hpp"

namespace zelto::features {

/// Brings what the person at the viewer does to the host, in order, and tells the application what became of it.
async::Awaitable<> send_input(session::LiveConnection connection);

}  // namespace zelto::features
