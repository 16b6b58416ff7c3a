#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

/// Brings what the person at the viewer does to the host, in order, and tells the application what became of it.
async::Awaitable<> send_input(session::LiveConnection connection);

/// Waits until the newest connection of the session sends the input: the host has answered everything that came over
/// the one before, which may then end.
async::Awaitable<> until_input_has_moved(std::shared_ptr<session::Session> session);

}  // namespace zelto::features
