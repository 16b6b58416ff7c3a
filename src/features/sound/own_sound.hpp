#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Lets the viewer hear what this computer plays, until it wants no more of it.
async::Awaitable<> send_own_sound(session::LiveConnection connection);

/// Plays it at the viewer.
async::Awaitable<> play_sound_of_host(session::LiveConnection connection);

}  // namespace zelto::features
