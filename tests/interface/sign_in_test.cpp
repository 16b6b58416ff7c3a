/*
 * Plays whole sign-ins through the engine's commands and checks the phase, the status and the
 * error sentences that follow. Within a test a step builds on the state the one before it left, so
 * the lines can't be reordered. Starting again in between shows what outlives the application and
 * what is forgotten. A Result pairs 0 with an answer, or 1 with the sentence of the error.
 */
#include "sign_in.hpp"

// The way of a person into the application, and out again.
namespace zelto::test {
namespace {

constexpr const char* max = "max@example.com";

TEST_F(SignIn, lasts_from_the_browser_to_the_sign_out) {
  EXPECT_EQ(phase(), "signed_out");
  EXPECT_EQ(ask("account_providers"), R"(["keycloak","apple"])");
  EXPECT_EQ(ask("sign_in_options", R"({"email":" max@example.com "})"),
            R"({"company":"Brook Street Clinic","methods":["keycloak"],"require_mfa":false})");
  EXPECT_EQ(sign_in(max, R"(,"provider":"apple")"), "authenticated");
  EXPECT_EQ(*status()["account"]["has_company"].boolean(), true);
  const std::string settings = ask("startup_settings");
  EXPECT_NE(settings.find(R"("remembered":true,"restored":false)"), settings.npos) << settings;

  // The same setting is looked at on both sides of this start: restored is false after a fresh
  // sign-in, and true once a new start has taken it up again.
  start_again();
  EXPECT_EQ(settled_phase(), "authenticated");
  EXPECT_NE(ask("startup_settings").find(R"("remembered":true,"restored":true)"), settings.npos);
  EXPECT_EQ(ask("company_settings_url", R"({"company_id":"c0000000-0000-4000-8000-000000000001"})"),
            R"("https://localhost:9443/clients/c0000000-0000-4000-8000-000000000001")");

  // Here the cancel meets a finished sign-in and signs out. The start after it proves that nothing
  // is left to restore.
  EXPECT_EQ(ask("account_cancel"), "null");
  EXPECT_EQ(*status()["message"].text(), "Signed out of this Zelto Remote session");
  start_again();
  EXPECT_EQ(settled_phase(), "signed_out");
}

TEST_F(SignIn, asks_for_a_second_factor) {
  EXPECT_EQ(sign_in("ada@example.com"), "mfa_required");
  const std::string factor(*status()["factors"].array()->front()["id"].text());
  const auto verify = [&](const char* code) {
    return call("account_verify", fmt::format(R"({{"factor":"{}","code":"{}"}})", factor, code).c_str());
  };
  // A wrong code is refused without ending the sign-in, so the right one can follow with the same
  // factor.
  EXPECT_EQ(verify("123456"), Result(1, "Identity request was denied (HTTP 422)"));
  EXPECT_EQ(verify("246810"), Result(0, "null"));
  EXPECT_EQ(*status()["account"]["staff"].boolean(), true);
}

TEST_F(SignIn, leads_into_one_of_two_workspaces) {
  EXPECT_EQ(sign_in(max), "authenticated");
  EXPECT_EQ(call("account_workspace", "{}"), Result(1, "Missing or invalid argument: personal"));
  EXPECT_EQ(call("account_workspace", R"({"personal":true})"),
            Result(1, "This workspace is not available for your Zelto ID"));
  EXPECT_EQ(call("account_create_personal", R"({"name":"Max at home"})"), Result(0, "null"));
  EXPECT_EQ(*status()["account"]["display_name"].text(), "Max at home");
  EXPECT_EQ(call("account_workspace", R"({"personal":false})"), Result(0, "null"));
  EXPECT_EQ(*status()["account"]["personal"].boolean(), false);
  // No sign-out happens here: after this setting, a new start alone has to end in signed_out.
  EXPECT_EQ(call("set_stay_signed_in", R"({"enabled":false})"), Result(0, "null"));
  start_again();
  EXPECT_EQ(settled_phase(), "signed_out");

  EXPECT_EQ(sign_in("tim@example.com"), "profile_setup");
  EXPECT_EQ(call("account_setup", R"({"name":"Tim"})"), Result(0, "null"));
  EXPECT_EQ(phase(), "authenticated");
}

TEST_F(SignIn, can_come_back_through_the_application) {
  set_browser("node --use-openssl-ca '" ZELTO_TEST_SERVICES "/browser.mjs' \"$1\" >'" + home_.string() + "/page'");
  EXPECT_EQ(sign_in(max, R"(,"app_callback":"other://auth/callback")"), "signed_out");
  ask("account_sign_in", R"({"open_browser":true,"app_callback":"zelto-remote://auth/callback"})");
  const std::string page = content(home_ / "page");
  // The address runs from its scheme up to the next single quote, which closes it in the page.
  const std::size_t begin = page.find("zelto-remote:");
  const std::string address = page.substr(begin, page.find('\'', begin) - begin);
  EXPECT_EQ(call("account_callback", fmt::format(R"({{"url":"{}"}})", address).c_str()), Result(0, "null")) << page;
  EXPECT_EQ(settled_phase(), "authenticated");
}

TEST_F(SignIn, needs_a_browser) {
  set_browser("exit 1");
  EXPECT_EQ(call("account_sign_in", R"({"open_browser":true})"), Result(1, "The system browser could not be opened"));
  EXPECT_EQ(phase(), "signed_out");
  // The number 1 is no boolean, so the call fails, yet the sign-in has begun by then and waits for
  // the browser, unlike after the failed opening above.
  EXPECT_EQ(call("account_sign_in", R"({"open_browser":1})"), Result(1, "Missing or invalid argument: open_browser"));
  EXPECT_EQ(phase(), "waiting_browser");
}

}  // namespace
}  // namespace zelto::test
