#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

// When the viewer switches it on, the two people talk to each other. A computer without a microphone, or without
// loudspeakers, takes part as well as it can.

async::Awaitable<> speak(session::LiveConnection connection);

async::Awaitable<> hear_voice(session::LiveConnection connection);

}  // namespace zelto::features
