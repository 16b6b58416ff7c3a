#include "helper/signin_settings.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/error.hpp"
#include "platform/signin_files.hpp"
#include "support/test_home.hpp"

namespace zelto::helper {
namespace {

const std::string id = R"("d0000000-0000-4000-8000-000000000001")";

std::string settings(const std::string& number, const std::string& generation, const std::string& device = id,
                     const std::string& version = "1", const std::string& more = "") {
  return fmt::format(
      R"({{"version":{},"device":{},"profile":{},"tenant":{},"connection_id":{},"generation":{},"control":true{}}})",
      version, device, id, id, number, generation, more);
}

TEST(SigninSettings, hold_only_what_a_service_gives_out) {
  const test::OwnHome home;
  ::setenv("ProgramData", home.folder().c_str(), 1);
  const std::filesystem::path file = platform::signin_settings_path();
  const auto outcome = []() -> std::string {
    try {
      return std::to_string(read_signin_settings().connection_id);
    } catch (const EngineError& failure) {
      return failure.what();
    }
  };
  EXPECT_EQ(outcome(), "The sign-in screen settings are not readable");
  std::filesystem::create_directories(file);
  EXPECT_EQ(outcome(), "The sign-in screen settings are not readable") << "a folder";
  std::filesystem::remove(file);

  const std::string invalid = "The sign-in screen settings are invalid";
  const std::pair<std::string, std::string> cases[] = {
      {settings("100000000", "1"), "100000000"},
      {settings("999999999", "9223372036854775807") + " \t\r\n", "999999999"},
      {settings("99999999", "1"), invalid},
      {settings("1000000000", "1"), invalid},
      {settings("100000000", "0"), invalid},
      {settings("100000000", "9223372036854775808"), invalid},
      {settings("100000000", "1", R"("00000000-0000-0000-0000-000000000000")"), invalid},
      {settings("100000000", "1", id, "2"), invalid},
      {settings("100000000", "1", id, "1", R"(,"note":"")"), invalid},
      {settings("100000000", "1", id, "1", R"(,"control":true)"), invalid},
      {settings("100000000", "1") + "x", invalid},
      {"", invalid},
  };
  for (const auto& [text, expected] : cases) {
    std::ofstream(file) << text;
    EXPECT_EQ(outcome(), expected) << text;
  }
  ::unsetenv("ProgramData");
}

}  // namespace
}  // namespace zelto::helper
