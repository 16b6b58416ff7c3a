/*
 * Signs a person in through the browser with a one-time code and a verifier. start_browser_sign_in
 * prepares the way back, claims a new generation, works out the page and leaves a task waiting for
 * the code. The code arrives at a listener on this computer, or through
 * complete_sign_in_from_callback when the application receives the address. The task then
 * exchanges it for tokens, loads the account and goes on to keep the session fresh. The state lock
 * is not held during requests, so the generation is compared again afterwards.
 */
#include "account/browser/browser_sign_in.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "account/account_load.hpp"
#include "account/browser/callback_server.hpp"
#include "account/browser/sign_in_answer.hpp"
#include "account/browser/system_browser.hpp"
#include "account/failure_of.hpp"
#include "account/session_renewal.hpp"
#include "base/encoding.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

// Bounds only the wait for the code, not the requests before and after it.
constexpr Duration time_limit = 600s;
constexpr const char* expired = "Browser sign-in expired; start a fresh sign-in";

struct Provider {
  std::string_view name;
  std::string_view scopes;
};
// The names are also the keys looked up in the settings of the service and the value sent as
// provider.
constexpr Provider providers[] = {
    {"keycloak", "openid profile email"},
    {"google", "openid email profile"},
    {"azure", "openid email profile"},
    {"apple", "name email"},
};

// The result refers to the constant table, so callers may keep a pointer to it.
const Provider& find_provider(std::string_view name) {
  const auto* const found = std::ranges::find(providers, name, &Provider::name);
  require(found != std::end(providers), "This sign-in method is not available");
  return *found;
}

/// 43 characters that nobody can guess.
SecretText random_url_token() {
  SecretArray<32> bytes;
  fill_random({bytes.data(), bytes.size()});
  std::string text = to_base64(bytes, Base64::url_unpadded);
  SecretText token(text);
  // An ordinary string does not clear its memory, so the characters are overwritten by hand.
  wipe_container(text);
  return token;
}

/// One walk of a person through the browser.
struct Attempt {
  // Taken once, so that the page, the code exchange and the later steps all use the same settings.
  std::shared_ptr<const IdentityService> service = identity_service_settings();
  SecretText state = random_url_token();     // marks the answer to this attempt
  SecretText verifier = random_url_token();  // shows that whoever brings the code has also asked for it
  SecretText redirect;                       // where the code is sent
  // Stays 0 until begin_attempt hands out the number.
  std::uint64_t generation = 0;
};

/// The way on which the code comes back: through the application, or from the browser itself.
using CallbackRoute = std::variant<async::Answer<SecretText>, tcp::acceptor>;

// The state is ignored on this way, because complete_sign_in_from_callback has already compared
// it. The parameter lets std::visit call both overloads alike.
async::Awaitable<SecretText> receive_code(async::Clock clock, async::Answer<SecretText> answer, SecretText) {
  auto ready = co_await async::race(answer, clock.after(time_limit));
  require(ready.index() == 0, expired);
  // The answer is empty when the reply was dropped without a code.
  co_return require(std::get<0>(std::move(ready)), "Sign-in was cancelled");
}

async::Awaitable<SecretText> receive_code(async::Clock clock, tcp::acceptor listener, SecretText state) {
  const auto executor = co_await boost::asio::this_coro::executor;
  auto [sender, codes] = async::make_queue<SecretText>(1);
  auto server = async::spawn(executor, accept_sign_in_callbacks(std::move(listener), std::move(state), sender));
  auto ready = co_await async::race(codes, server, clock.after(time_limit));
  // The index follows the order of the race: 0 is a code, 1 the end of the server, 2 the time
  // limit. A server that ends first passes on its own failure, or a general sentence if it has
  // none.
  require(ready.index() != 2, expired);
  if (ready.index() == 1) {
    const auto failure = std::get<1>(ready).failure();
    throw failure ? *failure : EngineError("Sign-in callback unavailable");
  }
  co_return *std::get<0>(std::move(ready));
}

async::Awaitable<> sign_in_with_code(std::shared_ptr<Account> account, Attempt attempt, CallbackRoute route) {
  const SecretText code = co_await std::visit(
      [&](auto& way) { return receive_code(account->clock, std::move(way), attempt.state); }, route);
  // The user stays empty, since nobody has told yet who came back from the browser.
  SignIn sign_in{.service = attempt.service, .generation = attempt.generation};
  // The service can hash the verifier and compare it with the challenge sent earlier, so a code
  // alone is not enough.
  sign_in.tokens = co_await request_tokens(
      *attempt.service, {.path = "/auth/v1/token?grant_type=pkce",
                         .body = json::object({{"auth_code", code}, {"code_verifier", attempt.verifier}})});
  co_await load_account_state(account, std::move(sign_in));
}

async::Awaitable<> finish_browser_sign_in(std::shared_ptr<Account> account, Attempt attempt, CallbackRoute route) {
  // Copied first, because the attempt is moved away in the next step and the number is needed
  // after it.
  const std::uint64_t generation = attempt.generation;
  const auto failure = co_await failure_of(sign_in_with_code(account, std::move(attempt), std::move(route)));
  if (failure) co_return co_await fail_sign_in_attempt(account, generation, failure->what());
  // The same task lives on after the sign-in and renews it.
  co_await keep_session_fresh(account, generation);
}

// Needs the state lock, held by the caller. Both checks come before the first change, so a refused
// start leaves the current sign-in untouched.
std::uint64_t begin_attempt(AccountState& state, std::shared_ptr<const IdentityService> service) {
  require(state.phase == Phase::signed_out || state.phase == Phase::error,
          "Finish or cancel the current sign-in before starting another");
  require(state.generation != std::numeric_limits<std::uint64_t>::max(), "Sign-in generation exhausted");
  // With generation 4 this gives 5 to both fields: steps that began with 4 no longer match, and
  // the new sign-in is the one that may be remembered.
  state.remembered_generation = ++state.generation;
  revoke_account_operations(state);  // an earlier sign-in may still wait for the service
  state.phase = Phase::starting;
  state.message = "Opening secure browser sign-in";
  state.service = std::move(service);
  return state.generation;
}

/// Where enterprises have their people sign in. The identity service knows the page.
async::Awaitable<std::optional<net::Url>> find_enterprise_page(const Attempt& attempt, std::string_view challenge) {
  const json::Value body = json::object({{"domain", attempt.service->sso_domain},
                                         {"redirect_to", attempt.redirect},
                                         {"skip_http_redirect", true},
                                         {"code_challenge", challenge},
                                         {"code_challenge_method", "s256"}});
  try {
    const auto answer = co_await identity_request(*attempt.service, {.path = "/auth/v1/sso", .body = body},
                                                  backend::decode_sso_redirect);
    co_return net::Url::parse(answer.url);
  } catch (const EngineError&) {
    co_return std::nullopt;
  }
}

// Builds the address without a request. It carries the challenge but never the verifier, which
// goes to the service only with the code.
net::Url provider_page(const Attempt& attempt, const Provider& provider, std::string_view challenge) {
  return attempt.service->identity.base_url.resolve("/auth/v1/authorize")
      ->with_query({{"provider", provider.name},
                    {"scopes", provider.scopes},
                    {"redirect_to", attempt.redirect},
                    {"code_challenge", challenge},
                    {"code_challenge_method", "s256"}});
}

}  // namespace

async::Awaitable<SecretText> start_browser_sign_in(std::shared_ptr<Account> account, std::optional<SecretText> provider,
                                                   std::optional<SecretText> app_callback) {
  // An unknown provider or a foreign app address is refused here, before the state is touched.
  const Provider* const chosen = provider ? &find_provider(*provider) : nullptr;
  require(!app_callback || *app_callback == app_callback_address(), "This app address cannot receive the sign-in");
  const auto executor = co_await boost::asio::this_coro::executor;

  Attempt attempt;
  CallbackRoute route;
  std::optional<PendingAppCallback> pending;
  if (app_callback) {
    auto [reply, answer] = async::make_one_shot<SecretText>();
    pending = PendingAppCallback{attempt.state, std::move(reply)};
    route = std::move(answer);
    attempt.redirect = *std::move(app_callback);
  } else {
    // The listener opens before the attempt begins, because its port belongs in the redirect
    // address, and a failure to open it then leaves the state as it was.
    tcp::acceptor listener = open_private_listener(executor);
    attempt.redirect = SecretText(fmt::format("http://127.0.0.1:{}/auth/callback", listener.local_endpoint().port()));
    route = std::move(listener);
  }
  // The state travels inside the redirect address and so comes back with the code, where it is
  // compared.
  attempt.redirect += "?state=";
  attempt.redirect += attempt.state;

  // The lock is a temporary and is released at the end of this statement, before the request for
  // the enterprise page.
  attempt.generation = begin_attempt(*co_await account->state.lock(), attempt.service);
  const std::string challenge = to_base64(sha256(attempt.verifier.bytes()), Base64::url_unpadded);
  std::optional<net::Url> page;
  // The enterprise page is used only when the caller named no provider and a domain is configured.
  // A named provider goes first; otherwise the configured one is taken with the usual scopes.
  if (!chosen && attempt.service->sso_domain) {
    page = co_await find_enterprise_page(attempt, challenge);
  } else {
    const Provider usual{attempt.service->oauth_provider, "openid profile email"};
    page = provider_page(attempt, chosen ? *chosen : usual, challenge);
  }
  // The enterprise page comes from an answer of the service, so it is checked before anybody opens
  // it. The failure goes both into the state, for the status, and to the caller.
  if (!page || !may_open_in_browser(*page)) {
    constexpr const char* sentence = "Cannot start secure browser sign-in";
    co_await fail_sign_in_attempt(account, attempt.generation, sentence);
    throw EngineError(sentence);
  }

  const auto state = co_await account->state.lock();
  // The sign-in may have been cancelled or replaced while the page was fetched. Without this look
  // an outdated attempt would overwrite the newer one.
  require(state->generation == attempt.generation && state->phase == Phase::starting, "Sign-in was cancelled");
  state->phase = Phase::waiting_browser;
  state->message = "Complete sign-in in your browser, then return here";
  // With a listener this is empty, which also clears what an earlier attempt left behind.
  state->pending_callback = std::move(pending);
  // The task of an earlier attempt is swapped out and detached. If it fails later, its old
  // generation keeps it from changing the state.
  std::exchange(state->task,
                async::spawn(executor, finish_browser_sign_in(account, std::move(attempt), std::move(route))))
      .detach("sign-in");
  co_return SecretText(page->text());
}

async::Awaitable<> complete_sign_in_from_callback(std::shared_ptr<Account> account, SecretText address) {
  SignInAnswer answer = parse_app_sign_in_answer(address);
  async::Reply<SecretText> code;
  {
    const auto state = co_await account->state.lock();
    require(state->pending_callback.has_value(), "No sign-in is waiting for this app");
    // Compared before the reply is taken, so an answer with a different state leaves the waiting
    // attempt as it is.
    require(state->pending_callback->state == answer.state, "This sign-in answer belongs to another attempt");
    // Taken out under the lock, so a second answer with the same state finds nothing waiting.
    code = std::move(state->pending_callback->code);
    state->pending_callback.reset();
  }
  // Without a code the reply goes unanswered, which ends the attempt.
  require(answer.code.has_value(), answer.error.empty() ? "Sign-in was cancelled" : answer.error);
  // Fails when nobody takes the code any more, for example after the time limit.
  require(code.send(*std::move(answer.code)), "Sign-in was cancelled");
}

async::Awaitable<std::vector<std::string>> sign_in_providers() {
  const auto service = identity_service_settings();
  const auto settings =
      co_await identity_request(*service, {.path = "/auth/v1/settings"}, backend::decode_identity_settings);
  std::vector<std::string> names;
  for (const Provider& provider : providers) {
    // A provider that the settings do not mention counts as switched off. The result keeps the
    // order of the table.
    const auto found = settings.external.find(std::string(provider.name));
    if (found != settings.external.end() && found->second) names.emplace_back(provider.name);
  }
  co_return names;
}

}  // namespace zelto::account
