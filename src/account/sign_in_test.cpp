#include "account/sign_in_test.hpp"

#include <fmt/format.h>

#include "account/account_authorization.hpp"
#include "account/mfa.hpp"
#include "account/workspaces.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

constexpr const char* verified = "authenticated: Zelto account verified";

class People : public SignInTest {
protected:
  /// The members of a status that tell who somebody is.
  std::string who() {
    const auto account = status().account;
    if (!account) return "nobody";
    return fmt::format("{}{}{}{}{}", account->staff ? "staff " : "", account->personal ? "personal " : "",
                       account->has_company ? "has-company " : "", account->has_personal ? "has-personal " : "",
                       account->display_name.value_or("-"));
  }

  std::string sign_up() {
    return tell(sign_up_company(account_, [](const SignIn& sign_in) -> async::Awaitable<> {
      const json::Value terms = json::object({{"accept_terms", true}, {"company_name", "Pia Ltd"}, {"source", "app"}});
      co_await backend::rest_rpc(sign_in.service->data, sign_in.tokens.access_token, "remote_saas_signup", terms,
                                 backend::decode_json_value);
    }));
  }
};

TEST_F(People, come_in_or_learn_what_is_missing) {
  const struct {
    const char* email;
    const char* told;
    const char* who;
  } cases[] = {
      {"max@example.com", verified, "has-company -"},
      {"pia@example.com", verified, "personal has-personal Pia Private"},
      {"eva@example.com", verified, "has-company has-personal -"},
      {"tim@example.com", "profile_setup: Zelto ID verified. Enter your name to set up Remote.", "nobody"},
      {"ada@example.com", "mfa_required: Additional verification is required for this Zelto account", "nobody"},
      {"new@example.com",
       "error: This Zelto ID does not have a verified Remote account. Verify your email with Zelto ID or contact your "
       "company administrator.",
       "nobody"},
  };
  for (const auto& [email, expected, person] : cases) {
    sign_in(email);
    EXPECT_EQ(told(), expected);
    EXPECT_EQ(who(), person) << email;
    EXPECT_EQ(saved() != "nothing", expected == std::string_view(verified)) << email;
    EXPECT_EQ(tell(sign_out(account_)), "done");
  }
}

TEST_F(People, are_shown_to_the_application) {
  sign_in("max@example.com");
  EXPECT_EQ(json::write(status()).view(),
            R"({"phase":"authenticated","message":"Zelto account verified","account":{"remembered":true,)"
            R"("has_company":true,"has_personal":false,"profile":"b0000000-0000-4000-8000-000000000002",)"
            R"("organization":"c0000000-0000-4000-8000-000000000001","staff":false,"personal":false,)"
            R"("display_name":null,"companies":[{"company_id":"c0000000-0000-4000-8000-000000000001",)"
            R"("company_name":"Brook Street Clinic"}]},"factors":[]})");
}

TEST_F(People, prove_a_second_factor) {
  const Uuid phone = *Uuid::parse("f0000000-0000-4000-8000-000000000001");
  const auto verify = [&](const Uuid& factor, std::string_view code) {
    return tell(verify_mfa(account_, factor, SecretText(code)));
  };
  EXPECT_EQ(verify(phone, "246810"), "This verification factor is unavailable");
  sign_in("ada@example.com");
  EXPECT_EQ(json::write(status().factors).view(),
            R"([{"id":"f0000000-0000-4000-8000-000000000001","factor_type":"totp","status":"verified",)"
            R"("friendly_name":"Phone"}])");
  EXPECT_EQ(saved(), "nothing");

  services_.requests();
  for (const char* no_code : {"", "24681", "2468101", "24681a", "246810246"}) {
    EXPECT_EQ(verify(phone, no_code), "Enter the current 6- or 8-digit verification code") << no_code;
  }
  EXPECT_EQ(verify(Uuid::random(), "246810"), "This verification factor is unavailable");
  {
    const auto gate = run(account_->gate.lock());
    EXPECT_EQ(verify(phone, "246810"), "Another identity operation is running");
  }
  EXPECT_TRUE(services_.requests().empty());

  for (int attempt = 1; attempt <= 4; ++attempt) {
    EXPECT_EQ(verify(phone, "000000"), "Identity request was denied (HTTP 422)");
  }
  EXPECT_EQ(verify(phone, "246810"), "done");
  EXPECT_EQ(told(), verified);
  EXPECT_EQ(who(), "staff has-company -");
  EXPECT_NE(saved(), "nothing");

  run(sign_out(account_));
  sign_in("ada@example.com");
  for (int attempt = 1; attempt <= 5; ++attempt) verify(phone, "000000");
  EXPECT_EQ(verify(phone, "246810"), "Verification attempt limit reached; sign in again");
  EXPECT_EQ(told(), "error: Verification attempt limit reached; sign in again");
}

TEST_F(People, change_between_company_and_personal_space) {
  EXPECT_EQ(tell(switch_account_workspace(account_, true)), "Sign in before switching workspace");
  sign_in("max@example.com");
  EXPECT_EQ(tell(switch_account_workspace(account_, true)), "This workspace is not available for your Zelto ID");
  services_.requests();
  EXPECT_EQ(tell(switch_account_workspace(account_, false)), "done");
  for (const std::string& name : {std::string("  "), std::string("a\tb"), std::string(81, 'a')}) {
    EXPECT_EQ(tell(create_personal_account(account_, SecretText(name))),
              "Enter a display name between 1 and 80 characters");
  }
  EXPECT_TRUE(services_.requests().empty());

  const ProtectedOperation operation;
  run(current_account_authorization(account_, operation));
  EXPECT_EQ(tell(create_personal_account(account_, SecretText(" Max at home "))), "done");
  EXPECT_EQ(who(), "personal has-company has-personal Max at home");
  EXPECT_TRUE(operation.stop.is_raised());
  EXPECT_EQ(tell(create_personal_account(account_, SecretText("Max"))),
            "A personal space is already available for this Zelto ID");

  // The choice outlasts the sign-in.
  run(sign_out(account_));
  sign_in("max@example.com");
  EXPECT_EQ(who(), "personal has-company has-personal Max at home");
  EXPECT_EQ(tell(switch_account_workspace(account_, false)), "done");
  EXPECT_EQ(who(), "has-company has-personal -");

  // After a change that failed the way back is a change as well.
  services_.spoil("/auth/v1/user", R"({"status":503})");
  EXPECT_EQ(tell(switch_account_workspace(account_, true)), "Identity request was denied (HTTP 503)");
  EXPECT_EQ(tell(switch_account_workspace(account_, false)), "done");
  EXPECT_EQ(run(current_account_authorization(account_)).identity.profile, status().account->profile);
}

TEST_F(People, set_up_what_they_lack) {
  const auto set_up = [&](std::string_view name) { return tell(complete_account_setup(account_, SecretText(name))); };
  EXPECT_EQ(set_up("Tim"), "Verify your Zelto ID again before setting up Remote");
  sign_in("tim@example.com");
  EXPECT_EQ(set_up(""), "Enter a display name between 1 and 80 characters");
  EXPECT_EQ(set_up("Tim"), "done");
  EXPECT_EQ(told(), verified);
  EXPECT_EQ(who(), "personal has-personal Tim");
  EXPECT_NE(saved(), "nothing");
}

TEST_F(People, can_sign_up_a_company) {
  EXPECT_EQ(sign_up(), "This Zelto ID already belongs to a company");
  sign_in("pia@example.com");
  EXPECT_EQ(sign_up(), "done");
  EXPECT_EQ(who(), "has-company has-personal -");
  EXPECT_EQ(sign_up(), "This Zelto ID already belongs to a company");
  run(sign_out(account_));
  sign_in("tim@example.com");
  EXPECT_EQ(sign_up(), "done");
  EXPECT_EQ(who(), "has-company -");
}

TEST_F(People, come_into_their_new_company_though_its_answer_was_lost) {
  const std::pair<const char*, const char*> cases[] = {{"tim@example.com", "has-company -"},
                                                       {"pia@example.com", "has-company has-personal -"}};
  for (const auto& [email, expected] : cases) {
    sign_in(email);
    const std::string before = who();
    services_.spoil("/rest/v1/rpc/remote_saas_signup", R"({"unheard":true,"status":503})");
    EXPECT_EQ(sign_up(), "The request was refused");
    EXPECT_EQ(who(), before);
    services_.spoil("/rest/v1/rpc/remote_saas_signup", R"({"silent":true,"cut":true})");
    EXPECT_EQ(sign_up(), "Zelto Remote is unavailable. Please try again.");
    EXPECT_EQ(who(), expected);
    run(sign_out(account_));
  }
}

TEST_F(People, stay_signed_in_when_their_company_is_gone) {
  sign_in("pia@example.com");
  ASSERT_EQ(sign_up(), "done");
  SignIn pia;
  change_state([&](AccountState& state) { pia = current_sign_in(state); });
  const auto ask = [&](std::string_view procedure, const json::Value& arguments) {
    return run(backend::rest_rpc(pia.service->data, pia.tokens.access_token, procedure, arguments,
                                 backend::decode_json_value));
  };
  const json::Value company = ask("remote_saas_my_tenants", json::object({})).array()->front();
  ask("remote_saas_delete_company", json::object({{"tenant", company["tenant_id"]}, {"confirm_name", "Pia Ltd"}}));
  run(notice_deleted_company(account_));
  renew();
  EXPECT_EQ(told(), verified);
  EXPECT_EQ(who(), "personal has-personal Pia Private");
}

TEST_F(People, find_the_page_of_a_company_that_they_look_after) {
  const Uuid company = *Uuid::parse("c0000000-0000-4000-8000-000000000001");
  const auto ask = [&](const Uuid& id) { return runtime_.spawn(company_settings_url(account_, id)).wait(); };
  EXPECT_STREQ(ask(company).failure()->what(), "Sign in with Zelto ID to manage a company");
  sign_in("max@example.com");
  services_.spoil("/rest/v1/rpc/remote_my_company_administration", R"({"size":33554432})");  // there are many of them
  EXPECT_EQ(ask(company).value(), "https://localhost:9443/clients/" + company.text());
  EXPECT_STREQ(ask(Uuid::random()).failure()->what(), "Company administration is unavailable for this account");
}

}  // namespace
}  // namespace zelto::account
