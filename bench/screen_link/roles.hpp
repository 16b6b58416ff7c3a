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
/// "picture <when> <delay>" for each picture, in microseconds. With a folder it first keeps there what it sees for some
/// seconds, and then writes "kept".
async::Awaitable<> view_screen(std::string relay, std::string folder);

// The same two in a whole session between two engines:

async::Awaitable<> share_in_session(std::string display, std::string relay);

/// The picture's time is that at which the application has it. `is_prepared`: the transport was made before the
/// session.
async::Awaitable<> view_in_session(std::string relay, bool is_prepared);

/// What it keeps: the last picture, and all of them as they came.
constexpr const char* kept_picture = "/received.png";
constexpr const char* kept_units = "/received.h264";

}  // namespace zelto::screen_link
