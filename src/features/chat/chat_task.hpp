#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Carries the chat of a session over one connection, as long as both sides agree to it. What goes wrong ends the chat
/// and nothing else.
async::Awaitable<> run_chat_task(session::LiveConnection connection);

}  // namespace zelto::features
