#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Shows the application at the viewer what the host's pointer is for: text, a link, the edge of a window.
async::Awaitable<> share_pointer_shape(session::LiveConnection connection);

}  // namespace zelto::features
