#include "account/session_renewal.hpp"

#include "account/account_load.hpp"
#include "account/failure_of.hpp"
#include "account/remembered_sign_in.hpp"
#include "account/token_exchange.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

/// How often a service that is out of reach is asked.
constexpr Duration patient_pace = 30s;

/// While a person has a question to answer nothing is due.
bool is_due(const AccountState& state, std::uint64_t now) {
  if (!state.has_person()) return false;
  return state.phase == Phase::error || now >= state.refresh_time || now >= state.authorization_expiry;
}

/// Tells that the service is out of reach. False when the sign-in does not wait for it: that of a person who does not
/// stay signed in only lasts as long as its token, and until then there is nothing to tell.
async::Awaitable<bool> wait_for_service(std::shared_ptr<Account> account, std::uint64_t generation, Phase phase,
                                        std::string message) {
  const auto state = co_await account->state.lock();
  if (state->generation != generation) co_return false;
  if (state->remembered_generation != generation) co_return account->clock.unix_now() < state->authorization_expiry;
  state->phase = phase;
  state->message = std::move(message);
  state->account.reset();
  co_return true;
}

async::Awaitable<> renew(std::shared_ptr<Account> account, std::uint64_t generation) {
  const auto gate = co_await account->gate.lock();
  SignIn sign_in;
  {
    const auto state = co_await account->state.lock();
    state->check_generation(generation);
    if (!is_due(*state, account_unix_time_now(account->clock))) co_return;
    sign_in = current_sign_in(*state);
  }
  co_await exchange_refresh_token(account, sign_in);
  const auto identity = co_await load_account_state(account, std::move(sign_in));
  require(identity.has_value(), "Account authorization changed; sign in again", Cause::overtaken);
}

/// Leaves the newest tokens in `sign_in`, also when the rest fails.
async::Awaitable<> resume(std::shared_ptr<Account> account, SignIn& sign_in) {
  co_await exchange_refresh_token(account, sign_in);
  co_await load_account_state(account, sign_in);
}

/// Ends a saved sign-in that the service refused, or that its person does not want to be kept.
async::Awaitable<> give_up(std::shared_ptr<Account> account, const SignIn& sign_in, std::string message) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  {
    const auto state = co_await account->state.lock();
    if (state->generation != sign_in.generation) co_return;
    revoke_account_operations(*state);
    state->phase = Phase::signed_out;
    state->message = std::move(message);
    state->remembered_generation.reset();
  }
  co_await remove_sign_in(std::move(turn), sign_in.tokens.refresh_token);
}

}  // namespace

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
    const bool is_outage = failure->cause == Cause::passing;
    if (is_outage && now - *first_failure < 60s) {
      co_await take(account->clock.after(3s));
    } else if (is_outage && co_await wait_for_service(account, generation, Phase::error, failure->what())) {
      co_await take(account->clock.after(patient_pace));
    } else {
      co_return co_await fail_sign_in_attempt(account, generation, failure->what());
    }
  }
}

async::Awaitable<> resume_saved_session(std::shared_ptr<Account> account, SignIn sign_in) {
  constexpr const char* out_of_reach = "Could not reach Zelto sign-in service. Check your connection and try again.";
  constexpr Duration first_waits[] = {0s, 2s, 4s, 6s, 8s, 10s};
  for (std::size_t attempt = 0;; ++attempt) {
    co_await take(account->clock.after(attempt < std::size(first_waits) ? first_waits[attempt] : patient_pace));
    if ((co_await account->state.lock())->generation != sign_in.generation) co_return;
    const auto failure = co_await failure_of(resume(account, sign_in));
    if (!failure) break;
    if (failure->cause == Cause::refused) {
      co_return co_await give_up(account, sign_in, "Your saved sign-in expired. Sign in again.");
    }
    if (attempt + 1 < std::size(first_waits)) continue;
    if (!co_await wait_for_service(account, sign_in.generation, Phase::signed_out, out_of_reach)) {
      co_return co_await give_up(account, sign_in, out_of_reach);
    }
  }
  co_await keep_session_fresh(account, sign_in.generation);
}

}  // namespace zelto::account
