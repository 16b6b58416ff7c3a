#pragma once

#include "async/mutex.hpp"
#include "session/engine_status.hpp"

namespace zelto::session {

/// What the commands, the registration and the sessions of one engine share. Its lock is never held while waiting for a
/// queue, an answer or a picture.
struct EngineSharedState {
  EngineStatus status;
};

}  // namespace zelto::session
