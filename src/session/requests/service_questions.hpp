#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "session/engine_core.hpp"

// What the application asks of the connection service apart from sessions. The answers come into the status later. A
// refusal is thrown as `EngineError`.
namespace zelto::session {

/// Which of these computers are online.
async::Awaitable<> query_device_presence(const EngineCore& core, std::vector<std::uint32_t> hosts);

/// Whether a support provider wants to be paired with this computer, or that the person agrees to this request.
async::Awaitable<> check_device_pairing(const EngineCore& core, std::optional<Uuid> confirmation);

/// Whether viewers need a one-time password, which is then a new one.
async::Awaitable<> change_support_code(const EngineCore& core, bool required);

/// Whether a transport is to be prepared before somebody asks for a session. Without a registration nothing happens.
async::Awaitable<> prewarm_transport(const EngineCore& core, bool on);

}  // namespace zelto::session
