#include "helper/command_line.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "base/product.hpp"

namespace zelto::helper {
namespace {

using testing::internal::CaptureStderr;
using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStderr;
using testing::internal::GetCapturedStdout;

TEST(CommandLine, DoesTheOneThingOrSaysWhyNot) {
  struct Case {
    std::vector<std::string> arguments;
    int exit_code;
    std::string output;
    std::string errors;
  };
  const std::string version = "Zelto Remote " + std::string(product::version) + "\n";
  const Case cases[] = {
      {{}, 2, "", "Zelto Remote helper: started by Zelto Remote; nothing to do.\n"},
      {{"helper"}, 2, "", "Zelto Remote helper: started by Zelto Remote; nothing to do.\n"},
      {{"helper", "--version"}, 0, version, ""},
      {{"helper", "--version", "--signin-host"}, 0, version, ""},
      {{"helper", "--validate-embedded-service"}, 0, "PASS: embedded public service configuration validated\n", ""},
      {{"helper", "--printer-instal"}, 2, "", "Unknown command: --printer-instal\n"},
      {{"helper", "--Version"}, 2, "", "Unknown command: --Version\n"},
      {{"helper", ""}, 2, "", "Unknown command: \n"},
      {{"helper", "--signin-service"}, 2, "", "Run this as the Windows service\n"},
  };
  for (const Case& each : cases) {
    CaptureStdout();
    CaptureStderr();
    const int exit_code = run_command_line(each.arguments);
    EXPECT_EQ(GetCapturedStdout(), each.output);
    EXPECT_EQ(GetCapturedStderr(), each.errors);
    EXPECT_EQ(exit_code, each.exit_code) << each.errors;
  }
}

}  // namespace
}  // namespace zelto::helper
