#pragma once

#include "session/engine_core.hpp"

namespace zelto::session {

/// Brings an event to the host of a running session. False when the host takes none from here now, and for a pointer
/// that came too fast.
async::Awaitable<bool> deliver_input(EngineCore core, Uuid session, wire::InputEvent event);

/// Without these the host would hold on to a key, or take the next click for another place. They are sent however late
/// it is, and once more when the connection was replaced before the host answered.
bool must_arrive(const wire::InputEvent& event);

}  // namespace zelto::session
