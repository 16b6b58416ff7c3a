#pragma once

#include "session/engine_core.hpp"

namespace zelto::session {

/// Brings an event to the host of a running session. False when the host takes none from here now, and for a pointer
/// that came too fast.
async::Awaitable<bool> deliver_input(EngineCore core, Uuid session, wire::InputEvent event);

}  // namespace zelto::session
