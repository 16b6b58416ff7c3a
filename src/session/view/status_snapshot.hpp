#pragma once

#include "session/engine_core.hpp"

namespace zelto::session {

/// The state of the engine as the application is to see it now.
async::Awaitable<EngineStatus> build_remote_status(EngineCore core);

/// Lets the engines of other people on this computer know, for as long as it runs, whether somebody is in a session.
async::Awaitable<> tell_other_engines(EngineCore core);

}  // namespace zelto::session
