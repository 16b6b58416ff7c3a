#pragma once

#include "commands/command.hpp"

namespace zelto::commands {

/// Puts this computer's identity into the engine's cell, unless it is there already.
Awaitable<> load_device_identity(const EngineCore& core, bool create);

}  // namespace zelto::commands
