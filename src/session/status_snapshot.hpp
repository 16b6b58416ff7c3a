#pragma once

#include <vector>

#include "session/engine_core.hpp"

namespace zelto::session {

/// The state of the engine as the application is to see it now. Asking has its effects: the video of a session that was
/// stopped is given up, and the computer's other users learn whether a session runs.
async::Awaitable<EngineStatus> build_remote_status(EngineCore core);

/// The sessions as they are to be shown. One that lost its connection gives up its video.
std::vector<SessionSnapshot> collect_agent_session_summaries(const SessionRegistry& sessions,
                                                             RecordingRegistry& recordings, bool stopping,
                                                             const Moment& now);

/// Forgets the end of a session that was opened with a one-time password, once neither the main session nor the one
/// that the status shows in its place is under way.
void forget_ended_password_session(EngineSharedState& shared);

}  // namespace zelto::session
