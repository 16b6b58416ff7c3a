#pragma once

#include <span>
#include <string>

#include "commands/command.hpp"

namespace zelto::commands {

/// Every command that the engine knows.
std::span<const CommandFamily> all_command_families();

/// Runs one command of these families and gives its answer as JSON.
Awaitable<SecretText> dispatch_command(std::span<const CommandFamily> families, EngineCore core, std::string name,
                                       SecretText args);

}  // namespace zelto::commands
