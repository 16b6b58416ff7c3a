#pragma once

#include <memory>

#include "session/engine_core.hpp"

namespace zelto::session {

// Which session an application means, on either side of it. Both end with an `EngineError` when it may not do this now.

/// The session whose chat is meant.
async::Awaitable<std::shared_ptr<Session>> resolve_chat_session(const EngineCore& core, Uuid session);

/// The session in which the person at the host allowed files to cross, by the id of the accepted connection.
async::Awaitable<std::shared_ptr<Session>> resolve_file_session(const EngineCore& core, Uuid consent);

}  // namespace zelto::session
