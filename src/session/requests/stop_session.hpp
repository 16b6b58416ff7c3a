#pragma once

#include "session/engine_core.hpp"

namespace zelto::session {

// The session stops here at once, whatever the sentence that may follow: that is about telling the other side.

/// A session of the list.
void stop_session_entry(EngineSharedState& shared, const Uuid& id);

/// The main session.
void stop_main_accepted_session(EngineSharedState& shared, const Uuid& id);

/// The session with that id, or the one that came of that accepted request.
async::Awaitable<> close_remote_session(const EngineCore& core, Uuid session);
async::Awaitable<> stop_remote_session(const EngineCore& core, Uuid consent);

}  // namespace zelto::session
