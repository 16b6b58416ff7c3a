#pragma once

#include "session/engine_core.hpp"

namespace zelto::session {

/// Gives this computer's clipboard to the host of a running session, or gets the host's. Ends with an `EngineError`
/// when that fails.
async::Awaitable<> send_clipboard(EngineCore core, Uuid session, bool push);

}  // namespace zelto::session
