#include "online.hpp"

namespace zelto::test {
namespace {

TEST_F(Online, a_person_registers_the_computer) {
  EXPECT_EQ(ask("remote_register"), "null");
  EXPECT_EQ(reach("ready"), "ready: Ready for an attended connection " + number_);
  EXPECT_EQ(ask("remote_disconnect"), "null");
  EXPECT_EQ(reach("offline"), "offline: Disconnected; sharing and retained video revoked null");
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
  EXPECT_EQ(ask("remote_disconnect"), "null");
}

}  // namespace
}  // namespace zelto::test
