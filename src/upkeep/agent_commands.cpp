#include "upkeep/agent_commands.hpp"

#include <fmt/format.h>

#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "async/threads.hpp"
#include "base/clock.hpp"
#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "platform/file_lock.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "upkeep/agent_script.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::int32_t no_access_exit_code = -3;
constexpr std::int32_t refused_exit_code = -4;
constexpr std::uintmax_t largest_audit_file = 1'048'576;
constexpr std::size_t longest_key_id = 64;

/// Anybody may have written it, and it must not look like another line or word of the log.
std::string printable(std::string_view key_id) {
  std::string text(key_id.substr(0, longest_key_id));
  for (char& c : text) {
    if (c <= ' ' || c > '~') c = '?';
  }
  return text;
}

}  // namespace

std::shared_ptr<AgentCommands> AgentCommands::of_this_process() {
  [[clang::no_destroy]] static const auto commands = std::make_shared<AgentCommands>();
  return commands;
}

AgentCommands::Audited::Audited(const wire::AgentCommand& command)
    : id(command.id.text()),
      key(command.signed_by ? printable(command.signed_by->key_id) : "unsigned"),
      script_digest(to_hex(sha256(as_bytes(command.script)))) {}

void AgentCommands::accept_agent_command(wire::AgentCommand command, const session::CommandedComputer& computer) {
  const Audited audited(command);
  if (const auto reason = refusal_of(command, computer)) {
    return refuse(command.id, audited, refused_exit_code, *reason);
  }
  if (!computer.unattended_access) {
    return refuse(command.id, audited, no_access_exit_code, "unattended access is turned off on this computer");
  }
  if (is_running_.exchange(true)) return audit(audited, "refused: another command is running");
  audit(audited, "accepted");
  const Uuid id = command.id;
  {
    const std::lock_guard lock(seen_mutex_);
    last_run_ = id;
  }
  try {
    std::thread([self = shared_from_this(), command = std::move(command), audited]() mutable {
      self->run(std::move(command), audited);
    }).detach();
  } catch (const std::system_error&) {
    finish(id, audited, {not_run_exit_code, "The command could not be started"});
  }
}

/// An accepted command is on the disk as a used one before it can run.
std::optional<std::string_view> AgentCommands::refusal_of(const wire::AgentCommand& command,
                                                          const session::CommandedComputer& computer) try {
  const Deployment& values = deployment();
  if (!command.signed_by) {
    return values.require_signed_agent_commands ? std::optional("commands must be signed") : std::nullopt;
  }
  const std::lock_guard lock(seen_mutex_);
  const auto folder = platform::identity_folder();
  platform::FileLock turn;
  if (folder) {
    // Other applications of this person accept commands, too, and may have got the same one.
    platform::create_private_folder(*folder);
    turn = platform::lock_file(*folder);
    seen_.merge(agent_seen_set_parse(*folder / "agent-seen.txt"));
  }
  const std::uint64_t now = unix_seconds();
  const AgentSigner signer{values.agent_key_id, values.agent_key};
  if (const auto reason = agent_command_refusal(command, signer, computer, now, seen_)) return reason;
  agent_seen_set_insert(seen_, command.id.text(), command.signed_by->nonce, now, command.signed_by->expires_at);
  if (folder) agent_seen_set_write(seen_, *folder / "agent-seen.txt");
  return std::nullopt;
} catch (const platform::FileError&) {
  return "used commands cannot be recorded";  // after a restart it could run again
}

void AgentCommands::refuse(const Uuid& id, const Audited& audited, std::int32_t exit_code, std::string_view reason) {
  audit(audited, fmt::format("refused: {}", reason));
  const std::lock_guard lock(seen_mutex_);
  if (id != last_run_) result_->put({id, exit_code, fmt::format("Refused: {}.", reason)});
}

void AgentCommands::run(wire::AgentCommand command, const Audited& audited) {
  async::name_this_thread("zelto-agent");
  async::leave_signals_to_application();
  finish(command.id, audited,
         run_agent_script(std::move(command.script), std::chrono::seconds(command.timeout_seconds)));
}

void AgentCommands::finish(const Uuid& id, const Audited& audited, ScriptRun run) {
  audit(audited, "finished", run.exit_code);
  result_->put({id, run.exit_code, std::move(run.output)});
  is_running_ = false;
}

void AgentCommands::audit(const Audited& command, std::string_view event, std::optional<std::int32_t> exit_code) try {
  const auto folder = platform::identity_folder();
  if (!folder) return;
  const std::filesystem::path file = *folder / "commands.log";
  const std::lock_guard lock(audit_mutex_);
  platform::create_private_folder(*folder);
  const platform::FileLock turn = platform::lock_file(*folder);  // two that begin a new file would lose the old one
  std::error_code ignored;
  const std::uintmax_t size = std::filesystem::file_size(file, ignored);
  if (!ignored && size >= largest_audit_file) std::filesystem::rename(file, *folder / "commands.log.1", ignored);
  platform::append_to_file(
      file, fmt::format("{} id={} key={} {} exit={} sha256={}\n", unix_seconds(), command.id, command.key, event,
                        exit_code ? fmt::to_string(*exit_code) : "-", command.script_digest));
} catch (const platform::FileError&) {
  // A full disk must not keep commands from being judged and run.
}

}  // namespace zelto::upkeep
