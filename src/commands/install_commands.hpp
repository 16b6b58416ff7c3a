#pragma once

#include "commands/command.hpp"

namespace zelto::commands {

/// The lines by which an administrator installs the newest release on many computers, which then enrol themselves with
/// this token.
Awaitable<json::Value> install_commands(SecretText token);

}  // namespace zelto::commands
