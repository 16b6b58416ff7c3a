#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Gets the host's clipboard and gives it this one, as the application asks.
async::Awaitable<> send_clipboard_requests(session::LiveConnection connection);

}  // namespace zelto::features
