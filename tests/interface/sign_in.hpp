#pragma once

#include <fmt/format.h>
#include <chrono>
#include <thread>

#include "interface.hpp"
#include "support/local_services.hpp"

namespace zelto::test {

/// An application, the services that its people sign in to, and a browser in which they agree to everything.
class SignIn : protected LocalServices, public Interface {
protected:
  SignIn() { set_browser("exec node --use-openssl-ca '" ZELTO_TEST_SERVICES "/browser.mjs' \"$1\""); }
  /// Lets the engine write what it is about to write, before its home goes.
  ~SignIn() override { zelto_engine_shutdown(engine_, nullptr); }

  void set_browser(const std::string& script) const { add_program("xdg-open", script); }

  std::string ask(const char* command, const std::string& arguments = "") const {
    return call(command, arguments.c_str()).second;
  }

  json::Value status() const { return json::read<json::Value>(ask("account_status")); }
  std::string phase() const { return std::string(*status()["phase"].text()); }

  /// The phase in which a sign-in comes to rest.
  std::string settled_phase() const {
    for (int look = 0; look < 6000; ++look) {
      const std::string now = phase();
      if (now != "starting" && now != "waiting_browser" && now != "verifying") return now;
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return "never settled";
  }

  std::string sign_in(const std::string& email, const std::string& more = "") const {
    ask("account_sign_in", fmt::format(R"({{"open_browser":true,"login_hint":"{}"{}}})", email, more));
    return settled_phase();
  }

  /// Somebody who may everything.
  void sign_in_staff() {
    ASSERT_EQ(sign_in("ada@example.com"), "mfa_required");
    ASSERT_EQ(ask("account_verify", R"({"factor":"f0000000-0000-4000-8000-000000000001","code":"246810"})"), "null");
    requests();
  }

  void start_again() {
    EXPECT_EQ(zelto_engine_shutdown(engine_, nullptr), 0);
    zelto_engine_free(engine_);
    EXPECT_EQ(zelto_engine_new(folder_.c_str(), &engine_, nullptr), 0);
  }
};

}  // namespace zelto::test
