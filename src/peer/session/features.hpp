#pragma once

#include "async/task_group.hpp"
#include "session/connection/live_connection.hpp"

namespace zelto::peer {

/// Starts everything that a connection carries beside the picture. This is the place to add a feature.
///
/// A feature is a function of an earlier room: `async::Awaitable<> run_chat(session::LiveConnection connection, ...)`.
/// It goes on until its work is done; the end of the connection aborts it at its next wait, and what it throws as an
/// `EngineError` ends the connection with that sentence, so it keeps to itself whatever concerns only the feature.
///
/// - Small records: `connection.control->send(...)`, and `connection.records->on(wire::cursor_prefix, handler)`.
///   Set the handlers before the first wait of the task: the first record may come right after.
/// - A channel of its own: `connection.channels->open(label)` on one side, `accept(label)` on the other, sealed with
///   what `connection.keys->take_...()` gives.
/// - The pictures that a viewer receives, as they came: `connection.video->add_witness(...)`.
/// - What the application sees: `connection.update(...)`.
/// - What lasts when the next connection takes over: `connection.session->part<Chat>()`.
void start_features(const session::LiveConnection& connection, async::TaskGroup& tasks);

}  // namespace zelto::peer
