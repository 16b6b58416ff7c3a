#pragma once

#include <cstdint>
#include <optional>

#include "base/secret.hpp"
#include "session/engine_core.hpp"

// What the person at this computer asks of others. None of these waits for the answer: it shows in the status and in
// the session. A refusal is thrown as `EngineError`.
namespace zelto::session {

/// Asks another computer for a session and gives its id. With a one-time password nobody there is asked.
async::Awaitable<Uuid> request_remote_connection(const EngineCore& core, std::uint32_t host,
                                                 std::optional<SecretText> password, bool unattended);

/// Gives a session that this computer watches a new connection.
async::Awaitable<> renew_remote_connection(const EngineCore& core, Uuid session);

/// Asks once more for a session whose host did not come back.
async::Awaitable<> ask_again(const EngineCore& core, Uuid session);

/// Lets the two people of a session change places.
async::Awaitable<> request_side_switch(const EngineCore& core, Uuid session);

}  // namespace zelto::session
