/*
 * Plays browser sign-ins from the first address to the final account status, against services that
 * can be made to answer wrongly. The fixture's helpers turn the outcome of a call into a sentence,
 * so the tests compare words that a person would read. One way back is the loopback listener,
 * which needs no further call; the other is the application's own address, whose answer a test has
 * to hand on itself. The account outlives each attempt, so a test that begins again first signs
 * out, lets the attempt fail or finds it refused.
 */
#include "account/browser/browser_sign_in.hpp"

#include "account/browser/system_browser.hpp"
#include "account/sign_in_test.hpp"
#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "net/url.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

/// A deployment never changes, except in here.
class OtherDeployment {
public:
  // Rewrites the configuration text as JSON with one member set, whether or not it was there
  // before. The other members stay, so the services can still be reached.
  OtherDeployment(std::string_view key, std::string_view value) {
    auto members = json::read<json::Value>(config_);
    members.object()->insert_or_assign(SecretText(key), value);
    config_ = json::write(members).view();
  }
  // Puts the old text back even when a test leaves early, as the deployment is shared by the whole
  // process.
  ~OtherDeployment() { config_ = usual_; }

private:
  // Refers to the deployment's own text and not to a copy. It has to stand before usual_, which is
  // initialized through it, and both are ready before the constructor's body changes the text.
  std::string& config_ = const_cast<Deployment&>(deployment()).service_config;
  const std::string usual_ = config_;
};

// Adds to the sign-in fixture the two calls that can be refused, each reduced to a sentence.
class Browser : public SignInTest {
protected:
  const SecretText app_{"zelto-remote://auth/callback"};

  // Waits only until the sign-in has begun or failed, not until the person has come back. "begun"
  // therefore means that an attempt now occupies the account.
  std::string refusal(std::optional<SecretText> provider, std::optional<SecretText> app_callback) {
    auto outcome = runtime_.spawn(start_browser_sign_in(account_, std::move(provider), std::move(app_callback))).wait();
    return outcome.failure() ? outcome.failure()->what() : "begun";
  }

  // Gives "done" when the answer is taken, otherwise the sentence of the failure.
  std::string answer(std::string_view address) {
    return tell(complete_sign_in_from_callback(account_, SecretText(address)));
  }
};

TEST_F(Browser, is_sent_to_the_provider_with_the_mark_of_the_attempt) {
  const auto url = net::Url::parse(begin(SecretText("apple"))).value();
  EXPECT_EQ(url.path(), "/auth/v1/authorize");
  // The names are also kept in a list, because the map would lose their order and hide a name that
  // comes twice.
  std::vector<std::string> names;
  std::map<std::string, std::string> values;
  for (const auto& [name, value] : net::form_decode(*url.query())) {
    names.emplace_back(name.view());
    values.emplace(name.view(), value.view());
  }
  EXPECT_EQ(names,
            (std::vector<std::string>{"provider", "scopes", "redirect_to", "code_challenge", "code_challenge_method"}));
  EXPECT_EQ(values["provider"], "apple");
  EXPECT_EQ(values["scopes"], "name email");
  EXPECT_EQ(values["code_challenge_method"], "s256");
  // With the method s256 the challenge is a SHA-256 digest, which has 32 bytes; the verifier
  // itself must not appear in the address.
  EXPECT_EQ(from_base64(values["code_challenge"], Base64::url_unpadded)->size(), 32u);
  const auto back = net::Url::parse(values["redirect_to"]).value();
  EXPECT_EQ(back.host(), "127.0.0.1");
  EXPECT_EQ(back.path(), "/auth/callback");
  // The state is all that the query holds: 43 characters, as many as 32 bytes make in Base64
  // without padding (256 bits at 6 bits each, rounded up).
  EXPECT_EQ(back.query()->size(), std::string_view("state=").size() + 43);
  EXPECT_EQ(told(), "waiting_browser: Complete sign-in in your browser, then return here");
}

TEST_F(Browser, serves_one_sign_in_at_a_time) {
  EXPECT_EQ(refusal(SecretText("Google"), {}), "This sign-in method is not available");
  // One slash at the end is enough to make it another address, as the application's own one is
  // compared as a whole.
  EXPECT_EQ(refusal({}, SecretText("zelto-remote://auth/callback/")), "This app address cannot receive the sign-in");
  // Both refusals came before an attempt existed, so the status is still the one from the start.
  EXPECT_EQ(told(), "signed_out: Sign in with your Zelto account");
  const std::string first = begin();
  EXPECT_EQ(refusal({}, {}), "Finish or cancel the current sign-in before starting another");
  browse(first);
  settle();
  EXPECT_EQ(told(), "authenticated: Zelto account verified");
  // A finished sign-in blocks the next one just as a waiting one does; the account has to be
  // signed out first.
  EXPECT_EQ(refusal({}, {}), "Finish or cancel the current sign-in before starting another");
}

TEST_F(Browser, calls_the_application_which_hands_on_the_answer) {
  EXPECT_EQ(answer("zelto-remote://auth/callback?state=S&code=C"), "No sign-in is waiting for this app");
  // The browser ends at the application's address, which no listener serves. The test takes it
  // from there and plays the system that would start the application with it.
  const std::string back(*browse(begin({}, app_))["address"].text());
  EXPECT_EQ(answer("https://auth/callback?state=S&code=C"), "This is not a Zelto Remote sign-in answer");
  // Neither the foreign address nor the wrong state uses up the attempt: the right answer is still
  // taken after them.
  EXPECT_EQ(answer("zelto-remote://auth/callback?state=S&code=C"), "This sign-in answer belongs to another attempt");
  EXPECT_EQ(answer(back), "done");
  // The same answer counts once. Taking it ends the waiting, so a repeated call finds no attempt.
  EXPECT_EQ(answer(back), "No sign-in is waiting for this app");
  settle();
  EXPECT_EQ(told(), "authenticated: Zelto account verified");
}

TEST_F(Browser, tells_why_nobody_came) {
  const std::string refused(*browse(begin({}, app_) + "&login_hint=nobody@example.com")["address"].text());
  // The caller hears the service's own words, while the account's status tells only that the
  // sign-in was cancelled.
  EXPECT_EQ(answer(refused), "Nobody has this address");
  settle();
  EXPECT_EQ(told(), "error: Sign-in was cancelled");

  // No provider address means the loopback listener, the other value the application's address.
  // Both ways must run out of time with the same sentence.
  for (const auto& route : {std::optional<SecretText>(), std::optional(app_)}) {
    begin({}, route);
    pass_time_until([&] { return status().phase != Phase::waiting_browser; });
    EXPECT_EQ(told(), "error: Browser sign-in expired; start a fresh sign-in");
  }

  const std::string given_up = begin();
  run(sign_out(account_));
  EXPECT_EQ(told(), "signed_out: Signed out locally; no session credentials are retained");
  // Signing out must also close the listener. The browser is then left with the address it was
  // sent to, instead of a page that answered it.
  EXPECT_TRUE(browse(given_up)["address"].text()) << "somebody still listens";
}

TEST_F(Browser, shows_the_page_of_an_enterprise) {
  const OtherDeployment enterprise("sso_domain", "example.com");

  // With the enterprise's domain configured, a sign-in without a provider goes to its page; a
  // provider that is named still goes the usual way.
  EXPECT_EQ(net::Url::parse(begin())->path(), "/auth/v1/sso");
  run(sign_out(account_));
  EXPECT_EQ(net::Url::parse(begin(SecretText("keycloak")))->path(), "/auth/v1/authorize");
  run(sign_out(account_));
  sign_in("max@example.com");
  EXPECT_EQ(told(), "authenticated: Zelto account verified");
  run(sign_out(account_));

  // The service's answer is checked as well before a browser gets it: the first address lacks
  // HTTPS, the second carries a user name, the third is none at all.
  for (const char* url : {"http://localhost/", "https://a@localhost/", "no address"}) {
    // The inner object is written to text first, because the body is a string within the outer
    // JSON.
    services_.spoil("/auth/v1/sso", json::write(json::object({{"body", json::write(json::object({{"url", url}}))}})));
    EXPECT_EQ(refusal({}, {}), "Cannot start secure browser sign-in") << url;
    EXPECT_EQ(told(), "error: Cannot start secure browser sign-in");
  }
}

TEST_F(Browser, offers_the_providers_that_are_switched_on) {
  EXPECT_EQ(run(sign_in_providers()), (std::vector<std::string>{"keycloak", "apple"}));
  // Settings that name no providers give an empty list and not a failure.
  services_.spoil("/auth/v1/settings", R"({"body":"{}"})");
  EXPECT_EQ(run(sign_in_providers()), std::vector<std::string>());
}

TEST_F(Browser, opens_only_safe_addresses) {
  // Stands in for the system's opener and succeeds for exactly one argument. The first case has no
  // slash at the end, so it passes only because the parsed address is handed over with its path
  // "/". The second is well formed, but the program fails.
  add_program("xdg-open", "[ \"$1\" = https://example.com/ ]");
  const std::pair<const char*, const char*> cases[] = {
      {"https://example.com", "done"},
      {"https://example.com/other", "The system browser could not be opened"},
      {"http://example.com", "The browser destination must use HTTPS without embedded credentials"},
      {"https://:b@example.com", "The browser destination must use HTTPS without embedded credentials"},
      {"example.com", "Invalid browser destination"},
  };
  for (const auto& [address, expected] : cases) {
    EXPECT_EQ(tell(open_system_browser(SecretText(address))), expected) << address;
  }
}

}  // namespace
}  // namespace zelto::account
