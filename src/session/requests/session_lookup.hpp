#pragma once

#include <memory>

#include "session/engine_core.hpp"

namespace zelto::session {

// Which session an application means, on either side of it. The first two end with an `EngineError` when it may not do
// this now.

/// The session whose chat is meant.
async::Awaitable<std::shared_ptr<Session>> resolve_chat_session(const EngineCore& core, Uuid session);

/// The session in which the person at the host allowed files to cross, by the id of the accepted connection.
async::Awaitable<std::shared_ptr<Session>> resolve_file_session(const EngineCore& core, Uuid consent);

/// Under which id a session is recorded, and how far it has got.
struct RecordingTarget {
  Uuid id;
  Phase phase = Phase::offline;
  std::uint64_t received = 0;

  bool shows_screen() const { return phase == Phase::active && received > 0; }
};

/// The session that this computer watches, if there is one of that id.
async::Awaitable<std::optional<RecordingTarget>> recording_target(EngineCore core, Uuid session);

}  // namespace zelto::session
