#pragma once

#include <cstdint>

#include "async/awaitable.hpp"
#include "base/uuid.hpp"
#include "session/registration_command.hpp"
#include "wire/service_records.hpp"

namespace zelto::session {

struct EngineCore;

/// The registration that a maintenance command came by.
struct CommandedComputer {
  Uuid device;
  std::uint32_t connection_id = 0;
  bool unattended_access = false;  // its person lets others in while nobody sits here
};

/// Carries out what those who look after the computer have signed for it, and tells the service what became of that.
class MaintenanceAgent {
public:
  virtual ~MaintenanceAgent() = default;

  /// Checks a command and, if it may run, starts it. Blocks for the files that this takes, not until the command ends.
  virtual void accept_agent_command(wire::AgentCommand command, const CommandedComputer& computer) = 0;

  /// Posts `AgentReport`s for as long as the registration takes them.
  virtual async::Awaitable<> report(EngineCore core, RegistrationQueue registration) = 0;
};

}  // namespace zelto::session
