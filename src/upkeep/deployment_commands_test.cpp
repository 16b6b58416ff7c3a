#include "upkeep/deployment_commands.hpp"

#include <gtest/gtest.h>

#include "base/error.hpp"

namespace zelto::upkeep {
namespace {

TEST(DeploymentCommands, the_installer_runs_only_when_its_maker_signed_it) {
  EXPECT_EQ(deploy_powershell_command("zrt_token", "https://a/install/setup.exe"),
            "$t='zrt_token'; $f=Join-Path $env:TEMP 'Zelto-Remote-Setup.exe'; "
            "Invoke-WebRequest -UseBasicParsing 'https://a/install/setup.exe' -OutFile $f; "
            "$s=Get-AuthenticodeSignature -LiteralPath $f; if($s.Status -ne 'Valid' -or -not "
            "$s.SignerCertificate.Subject.Contains('O=Zelto Remote Software Company Ltd.')){exit 1}; "
            "Start-Process $f '/S' -Wait; $env:ZELTO_DEPLOY_TOKEN=$t; "
            "$p=Start-Process (Join-Path $env:LOCALAPPDATA 'Zelto Remote\\zelto-remote.exe') "
            "-ArgumentList '--signin-enroll' -Wait -PassThru; "
            "Remove-Item Env:ZELTO_DEPLOY_TOKEN -ErrorAction SilentlyContinue; exit $p.ExitCode");
}

TEST(DeploymentCommands, shell_lines_need_a_token) {
  const ShellCommands commands = rollout_shell_commands("zrt_" + std::string(16, 'a'));
  EXPECT_EQ(commands.macos, "curl -fsSL https://localhost:9443/install/macos.sh | sudo sh");
  EXPECT_EQ(commands.linux, "curl -fsSL https://localhost:9443/install/linux.sh | sudo sh");
  EXPECT_NO_THROW(rollout_shell_commands("zrt_" + std::string(94, '-') + "_9"));
  for (const std::string& token : {"zrt_" + std::string(15, 'a'), "zrt_" + std::string(97, 'a'),
                                   "zrt_" + std::string(16, 'a') + " ", "ZRT_" + std::string(16, 'a')}) {
    EXPECT_THROW(rollout_shell_commands(token), EngineError) << token;
  }
}

}  // namespace
}  // namespace zelto::upkeep
