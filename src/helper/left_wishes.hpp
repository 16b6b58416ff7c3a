#pragma once

#include "async/clock.hpp"
#include "session/engine_core.hpp"

// Each X server that comes to the front gets a host of its own, and the sessions of the one before come back there.
// What their technicians have switched on, such as the privacy screen, lasts as long as they do.
namespace zelto::helper {

/// Notes for the next host what the sessions of this one have switched on now. Every few seconds, since a host may be
/// killed, and at its end. Blocks.
void leave_wishes(const session::EngineCore& core);

/// Switches it on here at once. When no session comes back it ends as it would with the last one.
async::Awaitable<> take_up_wishes(session::EngineCore core, async::Clock clock = {});

/// Switches on what could not begin, since a new screen may not be ready yet, or what has ended with its server: some
/// sign-in screens begin theirs anew, under the same number, when somebody signs out. Never ends by itself.
async::Awaitable<> renew_wishes(session::EngineCore core, async::Clock clock = {});

}  // namespace zelto::helper
