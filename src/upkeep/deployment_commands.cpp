#include "upkeep/deployment_commands.hpp"

#include <fmt/format.h>

#include "backend/rollout_token.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"

namespace zelto::upkeep {
namespace {

/// As PowerShell writes a text without expanding anything in it.
std::string quoted_for_powershell(std::string_view text) {
  std::string result = "'";
  for (const char character : text) result.append(character == '\'' ? 2 : 1, character);
  return result + '\'';
}

}  // namespace

SecretText deploy_powershell_command(std::string_view token, std::string_view installer_url) {
  constexpr std::string_view line =
      "'; $f=Join-Path $env:TEMP 'Zelto-Remote-Setup.exe'; "
      "Invoke-WebRequest -UseBasicParsing '{}' -OutFile $f; "
      "$s=Get-AuthenticodeSignature -LiteralPath $f; "
      "if($s.Status -ne 'Valid' -or -not $s.SignerCertificate.Subject.Contains({})){{exit 1}}; "
      "Start-Process $f '/S' -Wait; "
      "$env:ZELTO_DEPLOY_TOKEN=$t; "
      "$p=Start-Process (Join-Path $env:LOCALAPPDATA 'Zelto Remote\\zelto-remote.exe') "
      "-ArgumentList '--signin-enroll' -Wait -PassThru; "
      "Remove-Item Env:ZELTO_DEPLOY_TOKEN -ErrorAction SilentlyContinue; "
      "exit $p.ExitCode";
  SecretText command("$t='");
  command += token;
  command += fmt::format(line, installer_url, quoted_for_powershell(deployment().maker));
  return command;
}

ShellCommands rollout_shell_commands(std::string_view token) {
  require(backend::is_rollout_token(token), "The rollout token could not be created");
  const std::string& location = deployment().install_location;
  return {fmt::format("curl -fsSL {}/macos.sh | sudo sh", location),
          fmt::format("curl -fsSL {}/linux.sh | sudo sh", location)};
}

}  // namespace zelto::upkeep
