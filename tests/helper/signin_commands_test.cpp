#include <gmock/gmock.h>

#include "interface/sign_in.hpp"
#include "support/own_computer.hpp"

// How an application turns access at the sign-in screen on and off, with a person who agrees to everything.
namespace zelto::test {
namespace {

using testing::HasSubstr;
using testing::Not;

class SigninCommands : public SignIn {
protected:
  SigninCommands() {
    computer_.put_program(ZELTO_HELPER, "/usr/bin/zelto-remote-helper");
    std::string agree = "echo \"$3\" >>'" + asked_.string() + "'; shift 2; exec";
    for (const std::string& word : computer_.inside({"/usr/bin/zelto-remote-helper"})) agree += " " + word;
    add_program("pkexec", agree + " \"$@\"");
    ::setenv("ProgramData", (computer_.root() / "var/lib").c_str(), 1);
    ::setenv("ProgramFiles", (computer_.root() / "opt").c_str(), 1);
  }
  ~SigninCommands() override {
    ::unsetenv("ProgramData");
    ::unsetenv("ProgramFiles");
  }

  std::string enable(const std::string& name) const {
    return ask("signin_screen_enable",
               R"({"company":"c0000000-0000-4000-8000-000000000001","name":")" + name + R"("})");
  }

  const std::filesystem::path asked_ = home_ / "asked";
  OwnComputer computer_{home_ / "computer"};
};

TEST_F(SigninCommands, make_a_computer_reachable_and_unreachable) {
  const std::string off =
      R"({"connection_id":null,"name":null,"outdated":false,"supported":true,"technician":false,"wayland_greeter":false})";
  EXPECT_EQ(ask("signin_screen_status"), off);
  ASSERT_EQ(sign_in("max@example.com"), "authenticated");
  EXPECT_EQ(enable("Desk"), "Sign-in screen access requires an MFA-verified Zelto team account");
  ask("account_cancel");
  sign_in_staff();
  std::string long_in_bytes;
  for (int i = 0; i < 60; ++i) long_in_bytes += "\U0001F5A5";
  for (const std::string& name : {std::string(" "), std::string(61, 'a'), std::string("a\\nb"), long_in_bytes}) {
    EXPECT_EQ(enable(name), "Enter a computer name of up to 60 characters") << name;
  }
  EXPECT_FALSE(std::filesystem::exists(asked_)) << "nobody is asked for a password in vain";

  const std::string number = enable(" Desk ");
  ASSERT_EQ(number.size(), 9u) << number;
  const std::string on =
      R"({"connection_id":)" + number +
      R"(,"name":"Desk","outdated":false,"supported":true,"technician":false,"wayland_greeter":false})";
  EXPECT_EQ(ask("signin_screen_status"), on);
  EXPECT_THAT(fmt::format("{}", fmt::join(requests(), "\n")),
              HasSubstr(R"json({"device_name":"Desk (sign-in screen)","device_os":"windows",)json"));
  EXPECT_EQ(enable("Desk"), number);
  EXPECT_THAT(fmt::format("{}", fmt::join(requests(), "\n")), Not(HasSubstr("remote_add_device")));

  EXPECT_EQ(ask("signin_screen_update"), "null");
  EXPECT_EQ(ask("signin_screen_disable"), "null");
  EXPECT_EQ(ask("signin_screen_status"), off);
  EXPECT_EQ(ask("signin_screen_update"), "The administrator step failed");
  EXPECT_EQ(content(asked_),
            "--signin-provision\n--signin-install\n--signin-provision\n--signin-install\n--signin-update\n"
            "--signin-remove\n--signin-update\n");
}

}  // namespace
}  // namespace zelto::test
