#pragma once

#include "session/engine_core.hpp"
#include "wire/drawing_message.hpp"

namespace zelto::session {

/// Hands a step of a drawing to the session on whose host it is to appear. False when no such session runs.
async::Awaitable<bool> send_drawing(EngineCore core, Uuid session, wire::drawing::Message message);

}  // namespace zelto::session
