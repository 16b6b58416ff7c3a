#pragma once

#include "base/byte_block.hpp"
#include "session/engine_core.hpp"

namespace zelto::session {

/// The next picture or packet of a running session. Empty when none has come after a short wait.
async::Awaitable<ByteBlock> take_next_video(EngineCore core, Uuid session, bool compressed);

}  // namespace zelto::session
