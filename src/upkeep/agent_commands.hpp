#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "session/maintenance_agent.hpp"
#include "upkeep/agent_command_check.hpp"
#include "upkeep/script_run.hpp"

namespace zelto::upkeep {

/// Runs one signed command at a time and each only once, with the rights of the application. commands.log tells of all
/// that came.
class AgentCommands final : public session::MaintenanceAgent, public std::enable_shared_from_this<AgentCommands> {
public:
  /// The one that all engines of this process share.
  static std::shared_ptr<AgentCommands> of_this_process();

  void accept_agent_command(wire::AgentCommand command, const session::CommandedComputer& computer) override;
  async::Awaitable<> report(session::EngineCore core, session::RegistrationQueue registration) override;

private:
  /// A command as commands.log names it.
  struct Audited {
    explicit Audited(const wire::AgentCommand& command);
    std::string id;
    std::string key;
    std::string script_digest;
  };

  std::optional<std::string_view> refusal_of(const wire::AgentCommand& command,
                                             const session::CommandedComputer& computer);
  void refuse(const Uuid& id, const Audited& audited, std::int32_t exit_code, std::string_view reason);
  void run(wire::AgentCommand command, const Audited& audited);
  void finish(const Uuid& id, const Audited& audited, ScriptRun run);
  void audit(const Audited& command, std::string_view event, std::optional<std::int32_t> exit_code = {});

  std::mutex seen_mutex_;
  SeenAgentCommands seen_;
  std::optional<Uuid> last_run_;  // when it comes again, its refusal must not take the place of its result
  std::mutex audit_mutex_;
  std::atomic<bool> is_running_ = false;
  const std::shared_ptr<session::MaintenanceResultSlot> result_ = std::make_shared<session::MaintenanceResultSlot>();
};

/// Describes this computer to those who look after it, as a JSON object. `always_on`: it can be reached also while
/// nobody is signed in. Nothing when it can't be found out. Blocks.
std::optional<std::string> collect_inventory(bool always_on);

}  // namespace zelto::upkeep
