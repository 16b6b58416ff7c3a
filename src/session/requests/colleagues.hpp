#pragma once

#include <cstdint>
#include <optional>

#include "session/engine_core.hpp"

// Colleagues who watch a session beside its technician. None of these waits for an answer of the connection service. A
// refusal is thrown as `EngineError`.
namespace zelto::session {

/// Invites a person or a computer into a session that this computer asked for.
async::Awaitable<> invite_colleague(const EngineCore& core, Uuid session, std::optional<Uuid> user,
                                    std::optional<std::uint32_t> device, bool control);

/// Follows an invitation.
async::Awaitable<> join_colleague_session(const EngineCore& core, Uuid invitation);

/// Forgets an invitation.
async::Awaitable<> dismiss_invitation(const EngineCore& core, Uuid invitation);

/// Answers a colleague who wants to watch this computer's session.
async::Awaitable<> decide_colleague_join(const EngineCore& core, Uuid request, bool accept, bool control);

/// Sends a colleague away.
async::Awaitable<> remove_colleague(const EngineCore& core, Uuid session);

}  // namespace zelto::session
