#pragma once

#include <string>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::upkeep {

// Lines that an administrator runs on each computer to install and enrol it.

/// For computers that enrol themselves with this token. The caller has checked both texts.
SecretText deploy_powershell_command(std::string_view token, std::string_view installer_url);

struct ShellCommands {
  std::string macos;
  std::string linux;
};

/// Refuses what is no rollout token. The lines don't hold it: the installer asks for it.
ShellCommands rollout_shell_commands(std::string_view token);

}  // namespace zelto::upkeep
