/*
 * Empties the shared account state under its lock, moves the old sign-in out of it, and only then,
 * with the lock released, deals with the disk and the identity service. The generation that
 * travels with the moved parts tells a late answer whether the state is still the one it was asked
 * for. Both entry points take the turn for the saved sign-in before they lock the state.
 */
#include "account/sign_out.hpp"

#include <limits>

#include "account/remembered_sign_in.hpp"
#include "async/within.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

constexpr const char* signed_out_here = "Signed out locally; no session credentials are retained";

/// What is left of a sign-in that has ended here.
struct EndedSignIn {
  std::uint64_t generation = 0;  // of the time after it
  async::Task<> task;
  std::shared_ptr<const IdentityService> service;
  std::optional<backend::Tokens> tokens;
};

EndedSignIn end_sign_in(AccountState& state) {
  // Checked before anything changes, so at the highest value the sign-in stays whole instead of
  // wrapping to generation 0.
  require(state.generation != std::numeric_limits<std::uint64_t>::max(), "Sign-in generation exhausted");
  // With generation 7 both the state and the result get 8, and work begun under 7 then fails its
  // check.
  EndedSignIn ended{++state.generation, std::move(state.task), std::move(state.service), std::move(state.tokens)};
  revoke_account_operations(state);
  state.pending_callback.reset();
  state.restored = false;
  state.phase = Phase::signed_out;
  state.message = signed_out_here;
  return ended;
}

/// True when the service confirmed it.
async::Awaitable<bool> logout_identity_session(const IdentityService& service, std::string_view access_token) {
  backend::BackendClient client = service.identity;
  client.http = net::HttpClient({.time_limit = 5s});
  const auto answer = co_await send_to_backend(
      client, {.path = "/auth/v1/logout?scope=local", .bearer = access_token, .posts_nothing = true});
  co_return answer && answer->is_success();
}

async::Awaitable<> sign_out_at_service(std::shared_ptr<Account> account, EndedSignIn ended) {
  if (!ended.service || !ended.tokens) co_return;
  const bool is_confirmed = co_await logout_identity_session(*ended.service, ended.tokens->access_token);
  const auto state = co_await account->state.lock();
  // A new sign-in during the request has raised the generation, and its message must stay.
  if (state->generation != ended.generation) co_return;
  state->message = is_confirmed
                       ? "Signed out of this Zelto Remote session"
                       : "Signed out locally; the identity service could not confirm remote session revocation";
}

}  // namespace

async::Awaitable<> sign_out(std::shared_ptr<Account> account) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  EndedSignIn ended;
  bool is_taken;
  {
    const auto state = co_await account->state.lock();
    ended = end_sign_in(*state);
    state->remembered_generation.reset();
    is_taken = state->place_is_taken;
  }
  ended.task.abort();
  // Once another sign-in has taken the place on the disk, removing it would sign out somebody
  // else.
  if (!is_taken) co_await remove_sign_in(std::move(turn));
  co_await sign_out_at_service(account, std::move(ended));
}

async::Awaitable<> end_sign_in_for_shutdown(std::shared_ptr<Account> account) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  EndedSignIn ended;
  bool is_kept;
  {
    const auto state = co_await account->state.lock();
    // Without tokens the disk may still hold a sign-in that could not be restored, so it is kept.
    // This must be read before the tokens are moved out.
    is_kept = !state->tokens || (state->has_person() && state->stays_signed_in());
    ended = end_sign_in(*state);
    if (!is_kept) state->remembered_generation.reset();
    if (state->stays_signed_in()) state->message = "Signed in on this computer until you sign out";
  }
  if (is_kept) {
    // A token that is being exchanged has lost its worth; the new one has to reach the disk.
    turn.lock.unlock();
    // exchange_refresh_token holds this lock until its new token is saved.
    co_await async::within(5s, account->handover.lock());
  } else {
    ended.task.abort();
    co_await remove_sign_in(std::move(turn),
                            ended.tokens->refresh_token);  // another engine may have saved its own
    co_await sign_out_at_service(account, std::move(ended));
  }
}

}  // namespace zelto::account
