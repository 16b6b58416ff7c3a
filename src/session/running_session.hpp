#pragma once

#include <functional>

#include "session/engine_core.hpp"

namespace zelto::session {

/// A session as the application sees and reaches it: one of the list, or the main session.
struct RunningSession {
  SessionView& view;
  SessionCondition& condition;
  SessionLink& link;
  SessionEntry* entry;  // none for the main session
};

/// The way in which a connection changes that. Nothing happens, and the answer is false, when the session is ending, or
/// when another registration has begun. Never wait for this where a picture would wait.
async::Awaitable<bool> update_running_session(const EngineCore& core, std::uint64_t generation, Uuid session,
                                              std::function<void(const RunningSession&)> change);

}  // namespace zelto::session
