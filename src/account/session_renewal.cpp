#include "account/session_renewal.hpp"

#include "account/account_load.hpp"
#include "account/failure_of.hpp"
#include "account/remembered_sign_in.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

/// A failure that trying again does not mend.
bool is_lasting(std::string_view failure) {
  return identity_request_rejected(failure) || failure.find("changed") != std::string_view::npos ||
         failure.find("cancelled") != std::string_view::npos;
}

/// While a person has a question to answer nothing is due.
bool is_due(const AccountState& state, std::uint64_t now) {
  return state.phase == Phase::authenticated && (now >= state.refresh_time || now >= state.authorization_expiry);
}

async::Awaitable<> renew(std::shared_ptr<Account> account, std::uint64_t generation) {
  const auto gate = co_await account->gate.lock();
  SignIn sign_in;
  {
    const auto state = co_await account->state.lock();
    require(state->generation == generation, "Sign-in was cancelled");
    if (!is_due(*state, account_unix_time_now(account->clock))) co_return;
    sign_in = current_sign_in(*state);
  }
  sign_in.tokens = co_await exchange_refresh_token(account, sign_in);
  const auto identity = co_await load_account_state(account, std::move(sign_in));
  require(identity.has_value(), "Account authorization changed; sign in again");
}

/// Leaves the newest tokens in `sign_in`, also when the rest fails.
async::Awaitable<> resume(std::shared_ptr<Account> account, SignIn& sign_in) {
  sign_in.tokens = co_await exchange_refresh_token(account, sign_in);
  co_await load_account_state(account, sign_in);
}

async::Awaitable<> give_up(std::shared_ptr<Account> account, std::uint64_t generation, bool is_refused) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  {
    const auto state = co_await account->state.lock();
    if (state->generation != generation) co_return;
    revoke_account_operations(*state);
    state->phase = Phase::signed_out;
    state->message = is_refused ? "Your saved sign-in expired. Sign in again."
                                : "Could not reach Zelto sign-in service. Check your connection and try again.";
    if (is_refused) state->remembered_generation.reset();
  }
  if (is_refused) co_await remove_sign_in(std::move(turn));
}

}  // namespace

async::Awaitable<backend::Tokens> exchange_refresh_token(std::shared_ptr<Account> account, const SignIn& sign_in) {
  const auto handover = co_await account->handover.lock();
  require((co_await account->state.lock())->generation == sign_in.generation, "Sign-in was cancelled");
  backend::Tokens tokens = co_await request_tokens(
      *sign_in.service, {.path = "/auth/v1/token?grant_type=refresh_token",
                         .body = json::object({{"refresh_token", sign_in.tokens.refresh_token}})});
  {
    const auto state = co_await account->state.lock();
    if (state->generation == sign_in.generation && state->tokens) {
      state->tokens->refresh_token = tokens.refresh_token;
    }
  }
  co_await remember_sign_in(account, sign_in.generation, tokens.refresh_token);
  co_return tokens;
}

async::Awaitable<> keep_session_fresh(std::shared_ptr<Account> account, std::uint64_t generation) {
  const auto sign_of_life = std::make_shared<const int>();
  std::optional<BootInstant> first_failure;
  while (true) {
    co_await take(account->clock.after(1s));
    {
      const auto state = co_await account->state.lock();
      if (state->generation != generation || !state->tokens) co_return;
      state->keep_alive = sign_of_life;
      const std::uint64_t now = account->clock.unix_now();
      if (now != 0 && !is_due(*state, now)) continue;
    }
    const auto failure = co_await failure_of(renew(account, generation));
    if (!failure) {
      first_failure.reset();
      continue;
    }
    const BootInstant now = account->clock.now();
    if (!first_failure) first_failure = now;
    if (is_lasting(*failure) || now - *first_failure >= 60s) {
      co_await fail_sign_in_attempt(account, generation, *failure);
      co_return;
    }
    co_await take(account->clock.after(3s));
  }
}

async::Awaitable<> resume_saved_session(std::shared_ptr<Account> account, SignIn sign_in) {
  std::optional<std::string> failure;
  for (const Duration wait : {0s, 2s, 4s, 6s, 8s, 10s}) {
    co_await take(account->clock.after(wait));
    if ((co_await account->state.lock())->generation != sign_in.generation) co_return;
    failure = co_await failure_of(resume(account, sign_in));
    if (!failure || identity_request_rejected(*failure)) break;
  }
  if (failure) co_return co_await give_up(account, sign_in.generation, identity_request_rejected(*failure));
  co_await keep_session_fresh(account, sign_in.generation);
}

}  // namespace zelto::account
