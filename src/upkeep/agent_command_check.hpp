#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto.hpp"
#include "session/maintenance_agent.hpp"
#include "upkeep/seen_agent_commands.hpp"
#include "wire/service_records.hpp"

// Whether a maintenance command comes from those who look after the computer, and is meant for it and for now.
namespace zelto::upkeep {

/// Those who may sign commands.
struct AgentSigner {
  std::string key_id;
  PublicKey key{};
};

/// What a signer signs: ten lines that tie a script to one computer and one time. The command has a signature.
std::string canonical_agent_command(const wire::AgentCommand& command);

/// Why a signed command must not run; nothing when it may.
std::optional<std::string_view> agent_command_refusal(const wire::AgentCommand& command, const AgentSigner& signer,
                                                      const session::CommandedComputer& computer, std::uint64_t now,
                                                      const SeenAgentCommands& seen);

}  // namespace zelto::upkeep
