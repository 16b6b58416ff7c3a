#pragma once

#include "session/engine_core.hpp"
#include "session/requests/decision.hpp"

namespace zelto::session {

/// Answers the request that waits at this computer, for its person or by itself. A rejection holds at once, whatever
/// the sentence that may follow. Failures are thrown as `EngineError`.
async::Awaitable<> decide_invitation(const EngineCore& core, Decision decision);

}  // namespace zelto::session
