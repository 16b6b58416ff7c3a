#pragma once

#include "session/engine_core.hpp"

namespace zelto::session {

// The session stops here at once, whatever the sentence that may follow: that is about telling the other side.

/// A session of the list.
void stop_session_entry(EngineSharedState& shared, const Uuid& id);

/// The word for the end of the main session. It is sent before that is stopped: when the registration has heard of an
/// end before, the session has failed.
command::RemoveColleague word_for_end(const EngineStatus& status);

/// The main session.
void stop_main_accepted_session(EngineSharedState& shared, const Uuid& id);

/// The session with that id, or the one that came of that accepted request.
async::Awaitable<> close_remote_session(const EngineCore& core, Uuid session);
async::Awaitable<> stop_remote_session(const EngineCore& core, Uuid consent);

}  // namespace zelto::session
