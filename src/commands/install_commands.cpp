/*
 * Builds one JSON object from a token: the Linux and macOS lines come from it alone, while the
 * PowerShell line also needs the newest release's download address, which is fetched first.
 */
#include "commands/install_commands.hpp"

#include "upkeep/deployment_commands.hpp"
#include "upkeep/update_information.hpp"

namespace zelto::commands {

Awaitable<json::Value> install_commands(SecretText token) {
  const upkeep::ShellCommands shell = upkeep::rollout_shell_commands(token);
  const auto newest = co_await upkeep::fetch_update_information(upkeep::this_target);
  co_return json::object({
      {"linux_command", shell.linux},
      {"macos_command", shell.macos},
      {"token", token},
      {"windows_command", upkeep::deploy_powershell_command(token, upkeep::update_download_url(newest))},
  });
}

}  // namespace zelto::commands
