#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::peer {

/// Ends the session of a technician who has done nothing for as long as this computer's preferences allow.
async::Awaitable<> end_when_idle(session::LiveConnection connection);

}  // namespace zelto::peer
