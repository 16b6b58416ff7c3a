#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Brings the pictures of a viewer's connection to the recording of its session, for as long as the connection lasts.
/// From its first picture on it takes the place of the connection before.
async::Awaitable<> feed_recording(session::LiveConnection connection);

}  // namespace zelto::features
