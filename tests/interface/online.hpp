#pragma once

#include "sign_in.hpp"

namespace zelto::test {

/// A computer that its person has registered under the personal account.
class Online : public SignIn {
protected:
  Online() {
    EXPECT_EQ(sign_in("pia@example.com"), "authenticated");
    number_ = ask("register_personal_device", R"({"name":"Workshop"})");
  }

  json::Value remote() const { return json::read<json::Value>(ask("remote_status")); }

  /// Phase, message and number as soon as the phase is the wanted one, else what they are in the end.
  std::string reach(std::string_view phase, std::chrono::milliseconds limit = std::chrono::seconds(5)) const {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (true) {
      const json::Value now = remote();
      const bool is_reached = now["phase"].text() == phase;
      if (is_reached || std::chrono::steady_clock::now() > end) {
        return fmt::format("{}: {} {}", *now["phase"].text(), *now["message"].text(), json::write(now["host"]).view());
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }

  std::string number_;
};

}  // namespace zelto::test
