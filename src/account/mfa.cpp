/*
 * Confirms a sign-in with a second factor. An attempt is checked and counted under the state lock,
 * then a challenge is fetched and answered with the code, and the tokens from that answer replace
 * the old ones before the account is loaded. The gate is held through all of it, so a second
 * identity operation fails at once and doesn't wait.
 */
#include "account/mfa.hpp"

#include <algorithm>

#include "account/account_load.hpp"
#include "account/token_exchange.hpp"
#include "base/text.hpp"

namespace zelto::account {
namespace {

bool is_code(std::string_view text) {
  return (text.size() == 6 || text.size() == 8) && std::ranges::all_of(text, is_ascii_digit);
}

/// Counts the attempt, whatever becomes of it.
SignIn begin_attempt(AccountState& state, const Uuid& factor) {
  constexpr int most_attempts = 5;
  const bool is_known = std::ranges::find(state.factors, factor, &backend::Factor::id) != state.factors.end();
  require(state.phase == Phase::mfa_required && is_known, "This verification factor is unavailable");
  // The count rises before each attempt, so five go through. The sixth ends the account's
  // operations and puts the state into error. An unknown factor or a wrong phase has thrown before
  // this and costs no attempt.
  if (state.mfa_attempts >= most_attempts) {
    revoke_account_operations(state);
    state.phase = Phase::error;
    state.message = "Verification attempt limit reached; sign in again";
    throw EngineError(state.message);
  }
  ++state.mfa_attempts;
  return current_sign_in(state);
}

}  // namespace

async::Awaitable<> verify_mfa(std::shared_ptr<Account> account, Uuid factor, SecretText code) {
  const auto gate = require(account->gate.try_lock(), "Another identity operation is running");
  // Stands before the counting, so a mistyped length or a letter doesn't use up an attempt.
  require(is_code(code), "Enter the current 6- or 8-digit verification code");
  // The state lock lasts only for this statement; the requests below work with the returned copy.
  SignIn sign_in = begin_attempt(*co_await account->state.lock(), factor);

  const std::string path = "/auth/v1/factors/" + factor.text();
  // The id of this challenge has to go along with the code, so the two requests can't change
  // places.
  const auto challenge = co_await identity_request(
      *sign_in.service, {.path = path + "/challenge", .bearer = sign_in.tokens.access_token, .body = json::object({})},
      backend::decode_mfa_challenge);
  auto tokens = co_await request_tokens(*sign_in.service,
                                        {.path = path + "/verify",
                                         .bearer = sign_in.tokens.access_token,
                                         .body = json::object({{"challenge_id", challenge.id}, {"code", code}})});
  // The old ones, which an earlier run may have left on the disk, still stand for a person without this factor.
  co_await replace_tokens(account, sign_in, std::move(tokens));
  co_await load_account_state(account, std::move(sign_in));
}

}  // namespace zelto::account
