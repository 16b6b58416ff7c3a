/*
 * Builds the clients for the identity service and turns each outcome of a call into either a body
 * or an EngineError with a sentence for the person. ask_identity_service does the sending and
 * sorts the failures; request_tokens builds on it, checks the new tokens and may take over the
 * time of the service. A denied request also carries a cause, which separates a refusal by the
 * service itself from trouble that may pass.
 */
#include "account/identity_service.hpp"

#include <fmt/format.h>

#include "backend/service_config.hpp"
#include "backend/staff_identity.hpp"
#include "base/json.hpp"

namespace zelto::account {
namespace {

using net::HttpFailure;

// Both ends are included: a token has 1 to 16,000 bytes, and a lifetime has 1 to 2,678,400
// seconds, which is 31 days.
bool session_credentials_plausible(const backend::Tokens& tokens) {
  constexpr std::size_t longest_token = 16'000;
  constexpr std::uint64_t longest_lifetime = 31 * 24 * 60 * 60;
  const auto is_token = [](const SecretText& text) { return !text.empty() && text.size() <= longest_token; };
  return is_token(tokens.access_token) && is_token(tokens.refresh_token) && tokens.expires_in > 0 &&
         tokens.expires_in <= longest_lifetime;
}

/// Whether the service itself has refused. What stands before it may answer in its place: the proxy of a company whose
/// people have to sign in there first, or a gateway that turns everybody away. That is a page, or a mere message.
async::Awaitable<bool> is_refusal(net::HttpAnswer& answer) {
  const int status = answer.status();
  // Other statuses, such as 404 or 500, never count as a refusal, and their body isn't even read.
  if (status != 400 && status != 401 && status != 403) co_return false;
  const auto body = co_await answer.body();
  if (!body) co_return false;
  // An object that has a message but no code is taken for a gateway's. With a code, or without a
  // message, it counts as the service's own, so an empty object is a refusal too. A page fails to
  // parse and is none.
  const auto refusal = json::try_read<json::Value>(body->view());
  co_return refusal && refusal->object() != nullptr &&
      ((*refusal)["message"].is_null() || !(*refusal)["code"].is_null());
}

}  // namespace

std::shared_ptr<const IdentityService> identity_service_settings() {
  backend::ServiceConfig config = backend::built_in_service_config();
  auto url = require(net::Url::parse(config.identity_url), "Invalid identity service configuration");
  const auto client = require(backend::new_backend_client(std::move(url), SecretText(config.public_key)),
                              "Invalid public identity service configuration");
  // Only the copy gets the limit of 12 seconds. It becomes the identity client, while the
  // unchanged one serves the data.
  auto patient = client;
  patient.http = net::HttpClient({.time_limit = std::chrono::seconds(12)});
  return std::make_shared<const IdentityService>(std::move(patient), client, std::move(config.oauth_provider),
                                                 std::move(config.sso_domain));
}

async::Awaitable<SecretText> ask_identity_service(const IdentityService& service, backend::BackendRequest request,
                                                  std::optional<std::uint64_t>* date) {
  auto answer = co_await send_to_backend(service.identity, std::move(request));
  if (!answer) {
    // An unsendable request never left, so the request is at fault and not the service.
    const bool was_sent = answer.error() != HttpFailure::unsendable;
    throw EngineError(was_sent ? "The Zelto identity service is unavailable" : "Invalid identity request");
  }
  if (!answer->is_success()) {
    const Cause cause = co_await is_refusal(*answer) ? Cause::refused : Cause::passing;
    throw EngineError(fmt::format("Identity request was denied (HTTP {})", answer->status()), cause);
  }
  // Set only for a success, so a caller never takes the time from a denial.
  if (date != nullptr) *date = answer->date();
  auto body = co_await answer->body();
  if (!body) {
    const bool is_complete = body.error() == HttpFailure::too_large;
    throw EngineError(is_complete ? "Identity response exceeds limit" : "Identity response interrupted");
  }
  co_return *std::move(body);
}

async::Awaitable<backend::Tokens> request_tokens(const IdentityService& service, backend::BackendRequest request) {
  std::optional<std::uint64_t> date;
  const SecretText body = co_await ask_identity_service(service, std::move(request), &date);
  auto tokens = require(backend::try_decode(backend::decode_token_response, body.bytes()), invalid_response);
  require(session_credentials_plausible(tokens), "Identity service returned invalid session credentials");
  // Whatever stands between may tell a time of its own. That of the service fits the token.
  const auto claims = backend::read_access_token(tokens.access_token, 0);
  // The token's expiry serves as the check: with a date of 1,000 and a lifetime of 3,600 seconds,
  // it has to lie near 4,600. If the date is missing, the claims can't be read or the sum doesn't
  // fit, the time is ignored and the tokens are still returned.
  if (date && claims && is_about_same_time(*date + tokens.expires_in, claims->exp)) note_service_time(*date);
  co_return tokens;
}

}  // namespace zelto::account
