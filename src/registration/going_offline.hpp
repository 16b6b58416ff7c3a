#pragma once

#include "session/engine_core.hpp"

namespace zelto::registration {

/// Takes this computer offline and waits until nothing is left of its sessions. Goes on when the caller is gone. Ends
/// with an `EngineError` when something would not end.
async::Awaitable<> disconnect_device(session::EngineCore core);

/// The same before the application quits, also when the computer is going offline already.
async::Awaitable<> disconnect_for_good(session::EngineCore core);

}  // namespace zelto::registration
