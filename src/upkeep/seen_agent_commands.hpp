#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>

// Which signed maintenance commands were accepted before, so that none runs a second time.
namespace zelto::upkeep {

/// Ids and nonces, each with the seconds since 1970 from which its thirty days are counted.
using SeenAgentCommands = std::map<std::string, std::uint64_t>;

/// Blocks; throws `FileError`. A file that doesn't exist has no entries.
SeenAgentCommands agent_seen_set_parse(const std::filesystem::path& file);

/// Forgets what is old, and remembers the command for thirty days from its expiry, or from now if that is later.
void agent_seen_set_insert(SeenAgentCommands& seen, const std::string& id, const std::string& nonce, std::uint64_t now,
                           std::uint64_t expires_at);

std::string format_seen_agent_commands(const SeenAgentCommands& seen);

/// Blocks; throws `FileError`.
void agent_seen_set_write(const SeenAgentCommands& seen, const std::filesystem::path& file);

}  // namespace zelto::upkeep
