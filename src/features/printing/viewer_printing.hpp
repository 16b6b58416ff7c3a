#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Keeps what people at the host print for this computer, and shows the application where.
async::Awaitable<> receive_print_jobs(session::LiveConnection connection);

}  // namespace zelto::features
