#pragma once

#include <string>

#include "async/awaitable.hpp"

namespace zelto::screen_link {

/// The socket to the other process, where both find it.
constexpr int introduction_socket = 3;

// Both go on until something fails, with an `EngineError`, or until their process is ended. Without a relay's URL they
// talk directly.

/// Shares the screen of an X server.
async::Awaitable<> share_screen(std::string display, std::string relay);

/// Shows the screen of the other process and writes a line for each event: "start <when>", "path <name>", and
/// "picture <when> <delay>" for each picture, in microseconds. With a folder for `samples` it leaves pictures there,
/// each with a line "sample <when> <drawn at> <width> <height> <file>".
async::Awaitable<> view_screen(std::string relay, std::string samples);

// The same two in a whole session between two engines:

async::Awaitable<> share_in_session(std::string display, std::string relay);

/// The picture's time is that at which the application has it. `is_prepared`: the transport was made before the
/// session.
async::Awaitable<> view_in_session(std::string relay, std::string samples, bool is_prepared);

}  // namespace zelto::screen_link
