/*
 * Checks what a person is told when the identity or data service answers badly, and how the
 * sign-in options are read. Each case spoils one path of the test service, asks through the real
 * client and compares a single string, which holds either the failure's sentence or the result as
 * JSON. The cause of the failure is kept beside it, because the same sentence can stand for a
 * refusal or for passing trouble.
 */
#include "account/identity_service.hpp"

#include "account/sign_in_options.hpp"
#include "account/sign_in_test.hpp"

namespace zelto::account {
namespace {

class Service : public SignInTest {
protected:
  /// The answer, or the failure.
  template <class T>
  std::string ask(async::Awaitable<T> question) {
    auto outcome = runtime_.spawn(std::move(question)).wait();
    // Set anew by each question, so a success clears what an earlier refusal left.
    was_refused_ = outcome.failure() && outcome.failure()->cause == Cause::refused;
    if (outcome.failure()) return outcome.failure()->what();
    return std::string(json::write(std::move(outcome).value()).view());
  }

  bool was_refused_ = false;
};

TEST_F(Service, each_fault_has_its_sentence) {
  // The two cases with 403 differ only in the body: a page instead of JSON makes it passing
  // trouble. The sizes meet the limit exactly, with 65,536 bytes accepted and one more refused.
  // White space after the JSON value is allowed, but a second value is not.
  const struct {
    const char* fault;
    const char* told;
    bool is_rejected;
  } cases[] = {
      {R"({"silent":true,"cut":true})", "The Zelto identity service is unavailable", false},
      {R"({"status":302})", "Identity request was denied (HTTP 302)", false},
      {R"({"status":400})", "Identity request was denied (HTTP 400)", true},
      {R"({"status":401})", "Identity request was denied (HTTP 401)", true},
      {R"({"status":403})", "Identity request was denied (HTTP 403)", true},
      {R"({"status":403,"body":"\ufeff<html>"})", "Identity request was denied (HTTP 403)", false},
      {R"({"status":404})", "Identity request was denied (HTTP 404)", false},
      {R"({"status":500})", "Identity request was denied (HTTP 500)", false},
      {R"({"deliver":1,"cut":true})", "Identity response interrupted", false},
      {R"({"size":65536,"unannounced":true})", R"(["keycloak","apple"])", false},
      {R"({"size":65537,"unannounced":true})", "Identity response exceeds limit", false},
      {R"({"body":"{}\n"})", "[]", false},
      {R"({"body":"{}{}"})", "Identity service returned an invalid response", false},
      {R"({"body":""})", "Identity service returned an invalid response", false},
  };
  for (const auto& [fault, expected, is_rejected] : cases) {
    services_.spoil("/auth/v1/settings", fault);
    EXPECT_EQ(ask(sign_in_providers()), expected) << fault;
    EXPECT_EQ(was_refused_, is_rejected) << fault;
  }
}

TEST_F(Service, tells_how_somebody_can_sign_in) {
  const auto options_of = [&](std::string_view email) { return ask(fetch_sign_in_options(SecretText(email))); };
  EXPECT_EQ(options_of("max@example.com"),
            R"({"company":"Brook Street Clinic","methods":["keycloak"],"require_mfa":false})");
  EXPECT_EQ(options_of("nobody@example.com"), "null");
  // Empties the record of requests, so that the count below covers only what follows.
  services_.requests();
  // This is 254 bytes long, the most that is accepted; one more letter makes 255.
  const std::string longest = std::string(253, 'a') + "@";
  EXPECT_EQ(options_of(longest), "null");
  for (const std::string& refused : {std::string(), std::string("max"), longest + "a", std::string("a@\x7f")}) {
    EXPECT_EQ(options_of(refused), "Enter an e-mail address");
  }
  // Only the longest address was sent. The four refused ones failed before any request was made.
  EXPECT_EQ(services_.requests().size(), 1u);

  constexpr const char* unreadable = "The sign-in options could not be read";
  // Only the first row counts, so the 7 after it does no harm, and methods are handed on in
  // whatever shape they come. A row without known fields gives the defaults, whereas an empty list
  // means that there are no options. The limit here is 1,048,576 bytes, and every failure is told
  // with the same sentence.
  const std::pair<const char*, const char*> answers[] = {
      {R"({"body":"[{\"methods\":{\"a\":1.5}},7]"})", R"({"company":null,"methods":{"a":1.5},"require_mfa":false})"},
      {R"({"body":"[1]"})", R"({"company":null,"methods":null,"require_mfa":false})"},
      {R"({"body":"{}"})", unreadable},
      {R"({"status":503})", unreadable},
      {R"({"body":"[]","size":1048576})", "null"},
      {R"({"body":"[]","size":1048577})", unreadable},
  };
  for (const auto& [fault, expected] : answers) {
    services_.spoil("/rest/v1/rpc/remote_saas_sign_in_options", fault);
    EXPECT_EQ(options_of("max@example.com"), expected) << fault;
  }
}

}  // namespace
}  // namespace zelto::account
