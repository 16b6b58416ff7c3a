#pragma once

#include <functional>

#include "session/engine_core.hpp"

namespace zelto::session {

/// The way in which a registration and its sessions change what is shared. Nothing happens, and the answer is false,
/// when another registration has begun or this one is being stopped.
///
/// A change that makes another session the main one and gives it links of its own calls `follow_session_change` in
/// between.
async::Awaitable<bool> update_engine_status(const EngineCore& core, std::uint64_t generation,
                                            std::function<void(EngineSharedState&)> change);

}  // namespace zelto::session
