#include "online.hpp"

namespace zelto::test {
namespace {

TEST_F(Online, a_person_registers_the_computer) {
  EXPECT_EQ(ask("remote_register"), "null");
  EXPECT_EQ(reach("ready"), "ready: Ready for an attended connection " + number_);
  EXPECT_EQ(ask("remote_disconnect"), "null");
  EXPECT_EQ(reach("offline"), "offline: Disconnected; sharing and retained video revoked null");
}

/// Stops the service after each of the messages by which it lets a computer in.
TEST_F(Online, the_line_may_break_and_the_application_may_quit_within_a_registration) {
  using namespace std::chrono_literals;
  ask("set_stay_signed_in", R"({"enabled":true})");
  const auto stops = [&] {
    const auto end = std::chrono::steady_clock::now() + 10s;
    while (control("waiting_messages").array()->empty()) {
      if (remote()["phase"].text() == "ready" || std::chrono::steady_clock::now() > end) return false;
      std::this_thread::sleep_for(2ms);
    }
    return true;
  };
  for (const bool quits : {false, true}) {
    int passed = 0;
    for (;; ++passed) {
      SCOPED_TRACE(fmt::format("{} after {} messages", quits ? "quits" : "breaks", passed));
      control("let_pass", json::object({{"count", passed}}));
      ASSERT_EQ(ask("remote_register"), "null");
      const bool is_within = stops();
      if (quits) {
        const auto start = std::chrono::steady_clock::now();
        zelto_engine_free(engine_);
        EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
        EXPECT_EQ(zelto_engine_new(folder_.c_str(), &engine_, nullptr), 0);
        ASSERT_EQ(settled_phase(), "authenticated");
      } else if (is_within) {
        control("cut");
      }
      control("let_pass");
      if (!quits) {
        EXPECT_EQ(reach("ready"), "ready: Ready for an attended connection " + number_);
        EXPECT_EQ(ask("remote_disconnect"), "null");
      }
      if (!is_within) break;
    }
    EXPECT_GE(passed, 2);
  }
}

/// Somebody who has no account and needs help.
TEST_F(SignIn, a_person_without_an_account_gets_help) {
  const auto ready = [&](const std::string& number) {
    const json::Value now = json::read<json::Value>(ask("remote_status"));
    return now["phase"].text() == "ready" && json::write(now["host"]) == number &&
           now["message"].text() == "Share this ID with the person helping you";
  };
  const auto is_registered = [&] {
    const SecretText messages = json::write(control("connection_messages"));
    return messages.view().find("configure_support_host") != std::string_view::npos;
  };

  const std::string number = ask("rapid_assist_start", R"({"device_name":" \u0007 "})");
  EXPECT_EQ(number.size(), 9u) << number;
  EXPECT_TRUE(ready(number));
  EXPECT_EQ(ask("rapid_assist_start", R"({"device_name":7})"), number);
  EXPECT_FALSE(is_registered());

  ASSERT_EQ(sign_in("pia@example.com"), "authenticated");  // the helper, to save a second engine
  EXPECT_EQ(ask("quick_phone_claim", fmt::format(R"({{"host":{}}})", number)), "true");
  for (int look = 0; look < 500 && !is_registered(); ++look) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_TRUE(ready(number));

  // Who got help can have an account afterwards.
  EXPECT_EQ(ask("register_personal_device", R"({"name":"Till"})").size(), 9u);
  EXPECT_EQ(ask("remote_disconnect"), "null");
}

}  // namespace
}  // namespace zelto::test
