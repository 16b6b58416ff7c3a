#pragma once

#include <functional>

#include "session/engine_core.hpp"

namespace zelto::session {

/// The way in which a connection changes what the application sees of its session, and how it reaches it. Nothing
/// happens, and the answer is false, when the session is ending, or when another registration has begun. Never wait for
/// this where a picture would wait.
async::Awaitable<bool> update_running_session(const EngineCore& core, std::uint64_t generation, Uuid session,
                                              std::function<void(const SessionPlace&)> change);

}  // namespace zelto::session
