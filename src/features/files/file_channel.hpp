#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Carries the records of a session's file owner over one connection, if the host allows files. What goes wrong there
/// is told to the owner; only when there can be no owner it ends the connection, with an `EngineError`.
async::Awaitable<> run_file_channel_task(session::LiveConnection connection);

}  // namespace zelto::features
