#pragma once

#include "session/connection/live_connection.hpp"

namespace zelto::features {

// What people at the host print on the printer of this program comes out at the viewer, if that takes it.

async::Awaitable<> watch_print_spool(session::LiveConnection connection);

async::Awaitable<> send_print_jobs(session::LiveConnection connection);

}  // namespace zelto::features
