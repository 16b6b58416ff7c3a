#include "host/signin_screen.hpp"

#include <gmock/gmock.h>

#include <chrono>

#include "base/encoding.hpp"
#include "base/error.hpp"
#include "host/host_actions.hpp"
#include "platform/running_program.hpp"
#include "support/own_run.hpp"
#include "support/test_home.hpp"

namespace zelto::host {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class SigninScreen : public test::TestHome {
protected:
  SigninScreen() {
    ::setenv("ProgramData", home_.c_str(), 1);
    ::setenv("ProgramFiles", home_.c_str(), 1);
    fs::create_directory(folder_);
  }
  ~SigninScreen() override {
    ::unsetenv("ProgramData");
    ::unsetenv("ProgramFiles");
  }

  void write(const std::string& name, const std::string& content) const { std::ofstream(folder_ / name) << content; }

  template <class Work>
  static std::string failure(Work work) {
    try {
      work();
      return "";
    } catch (const EngineError& error) {
      return error.what();
    }
  }

  const fs::path folder_ = home_ / "zelto-remote";
};

TEST_F(SigninScreen, is_reachable_as_soon_as_a_host_is_set_up) {
  EXPECT_FALSE(signin_screen_access_enabled());
  EXPECT_EQ(supported_host_actions().size(), 11u);
  const std::pair<const char*, bool> statuses[] = {
      {R"({"connection_id":400000000,"name":"Desk","new":1} )", true}, {R"({"connection_id":-1,"name":"Desk"})", false},
      {R"({"connection_id":4294967296,"name":"Desk"})", false},        {R"({"name":"Desk"})", false},
      {R"({"connection_id":400000000,"name":"Desk"}x)", false},
  };
  for (const auto& [text, is_sound] : statuses) {
    write("signin-host-status.json", text);
    EXPECT_EQ(read_signin_host_status().has_value(), is_sound) << text;
    EXPECT_EQ(signin_screen_access_enabled(), is_sound) << text;
  }
  write("signin-host.json", "nobody reads this here");
  EXPECT_TRUE(signin_screen_access_enabled());
  EXPECT_EQ(supported_host_actions().front(), "sas");

  EXPECT_FALSE(session_active_marker_exists());
  write("session-active.json", "");
  EXPECT_TRUE(session_active_marker_exists());
}

TEST_F(SigninScreen, runs_an_outdated_program_when_a_byte_differs) {
  const fs::path installed = home_ / "zelto-remote-signin" / "zelto-remote-signin";
  EXPECT_FALSE(signin_program_outdated()) << "none is installed";
  fs::create_directory(installed.parent_path());
  fs::copy_file(platform::running_program(), installed);
  EXPECT_FALSE(signin_program_outdated());
  std::fstream(installed, std::ios::binary | std::ios::in | std::ios::out).seekp(-1, std::ios::end) << '\x7f';
  EXPECT_TRUE(signin_program_outdated());
}

TEST_F(SigninScreen, tells_the_key_of_the_computer) {
  const auto tell = [] { return failure(read_machine_identity_public_key); };
  EXPECT_EQ(tell(), "The sign-in screen identity was not created");
  const PublicKey key = SigningKey::generate().public_key();
  const std::string text = to_hex(key);
  write("machine-identity.pub", " " + text + "\r\n");
  EXPECT_EQ(read_machine_identity_public_key(), key);
  for (const std::string& invalid : {text + "0", text.substr(1), "g" + text.substr(1), std::string(64, '0')}) {
    write("machine-identity.pub", invalid);
    EXPECT_EQ(tell(), "The sign-in screen identity is invalid") << invalid;
  }
}

TEST_F(SigninScreen, needs_its_service_for_ctrl_alt_del) {
  EXPECT_EQ(failure(request_ctrl_alt_del), "Ctrl+Alt+Del needs always-on access for this computer");
  write("signin-host.json", "");
  const bool is_alone = test::with_own_run([&] {
    EXPECT_EQ(failure(request_ctrl_alt_del), "Ctrl+Alt+Del could not be sent");
    EXPECT_THAT(content(folder_ / "signin-host.log"), HasSubstr(" Ctrl+Alt+Del: helper unavailable ("));
  });
  if (!is_alone) GTEST_SKIP() << "needs the right to mount";
}

}  // namespace
}  // namespace zelto::host
