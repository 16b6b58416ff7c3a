#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Lets the viewer get this computer's clipboard and give its own, when the person here allowed it.
async::Awaitable<> answer_clipboard_requests(session::LiveConnection connection);

}  // namespace zelto::features
