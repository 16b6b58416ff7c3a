#include "upkeep/agent_command_check.hpp"

#include <fmt/format.h>

#include "backend/input_checks.hpp"
#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "platform/scripts.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::uint64_t clock_tolerance = 300;  // seconds

bool is_pinned(const AgentSigner& signer, std::string_view key_id) {
  return signer.key_id == key_id && is_sound_public_key(signer.key);
}

}  // namespace

std::string canonical_agent_command(const wire::AgentCommand& command) {
  const wire::CommandSignature& terms = *command.signed_by;
  return fmt::format("{}\n{}\n{}\n{}\n{}\n{}\n{}\n{}\n{}\n{}", deployment().labels.agent_command, command.id.text(),
                     terms.device.text(), terms.connection_id, command.shell, command.timeout_seconds,
                     to_hex(sha256(as_bytes(command.script))), terms.issued_at, terms.expires_at, terms.nonce);
}

std::optional<std::string_view> agent_command_refusal(const wire::AgentCommand& command, const AgentSigner& signer,
                                                      const session::CommandedComputer& computer, std::uint64_t now,
                                                      const SeenAgentCommands& seen) {
  const wire::CommandSignature& terms = *command.signed_by;
  if (!backend::command_signature_is_well_formed(terms)) return "signature is malformed";
  if (!is_pinned(signer, terms.key_id)) return "signing key is not pinned";
  const Signature signature = *decode_hex_pairs<64>(terms.signature);
  if (!verify_signature(signer.key, as_bytes(canonical_agent_command(command)), signature)) {
    return "signature does not verify";
  }
  if (terms.device != computer.device || terms.connection_id != computer.connection_id) {
    return "command is for another computer";
  }
  if (terms.issued_at > now && terms.issued_at - now > clock_tolerance) return "command is not valid yet";
  if (now >= terms.expires_at) return "command expired";
  if (command.shell != platform::shell_name) return "shell is not this platform's shell";
  if (seen.contains(command.id.text()) || seen.contains(terms.nonce)) return "command id or nonce was already used";
  return std::nullopt;
}

}  // namespace zelto::upkeep
