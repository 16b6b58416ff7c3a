/*
 * Keeps the saved sign-in on the disk in step with the account in memory. Whoever touches the
 * saved one first takes a turn, which is a lock, and only then looks at the state, because both
 * may have changed during the wait. Generations tell one sign-in from the next, so a late token of
 * an earlier one isn't written over a newer one. The turn moves into the work on the disk and is
 * released with it.
 */
#include "account/remembered_sign_in.hpp"

#include "account/saved_sign_in.hpp"
#include "account/session_renewal.hpp"
#include "async/worker.hpp"

namespace zelto::account {

async::Awaitable<SavedSignInTurn> take_saved_sign_in_turn(std::shared_ptr<Account> account) {
  auto lock = co_await account->saved_sign_in.lock();
  // The turn carries the account along, since the mutex that it holds is a member of it.
  co_return SavedSignInTurn{std::move(account), std::move(lock)};
}

async::Awaitable<> save_sign_in(SavedSignInTurn turn, SecretText refresh_token, OldSignIn old) {
  return async::on_worker(
      [turn = std::move(turn), refresh_token = std::move(refresh_token), old] {
        old == OldSignIn::keep ? replace_saved_session(std::nullopt, refresh_token) : save_session(refresh_token);
      },
      "Session storage unavailable");
}

async::Awaitable<> remove_sign_in(SavedSignInTurn turn) {
  return async::blocking([turn = std::move(turn)] { remove_saved_session(); });
}

async::Awaitable<> remove_sign_in(SavedSignInTurn turn, SecretText refresh_token) {
  return async::blocking([turn = std::move(turn), refresh_token = std::move(refresh_token)] {  //
    remove_saved_session(refresh_token);
  });
}

async::Awaitable<> remember_sign_in(std::shared_ptr<Account> account, std::uint64_t generation,
                                    SecretText refresh_token) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  {
    const auto state = co_await account->state.lock();
    // With 4 remembered and nothing saved, a call for generation 4 goes on and a second one
    // returns. Once 5 is remembered or remembering is switched off, a late call for 4 is dropped.
    if (state->remembered_generation != generation || state->saved_generation == generation) co_return;
    state->saved_generation = generation;
    state->place_is_taken = false;
  }
  try {
    co_await save_sign_in(std::move(turn), std::move(refresh_token));
  } catch (const EngineError&) {
    // The next exchange tries again; the sign-in itself is not touched.
  }
}

async::Awaitable<> save_renewed_token(std::shared_ptr<Account> account, std::optional<std::uint64_t> generation,
                                      RenewedToken renewed) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  // Without a generation the token is saved unchecked. The state lock ends with the condition, so
  // it isn't held during the work on the disk.
  if (generation && (co_await account->state.lock())->remembered_generation != generation) co_return;
  try {
    co_await async::blocking([turn = std::move(turn), renewed = std::move(renewed)] {  //
      replace_saved_session(renewed.old, renewed.token);
    });
  } catch (const EngineError&) {
    // The old token stays; the sign-in itself is not touched.
  }
}

async::Awaitable<> set_stay_signed_in(std::shared_ptr<Account> account, bool enabled) {
  SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  std::optional<SecretText> refresh_token;
  bool was_enabled;
  bool is_taken;
  {
    const auto state = co_await account->state.lock();
    was_enabled = state->stays_signed_in();
    // Switching on clears the mark, while switching off leaves it as it was. The old value decides
    // below whether the saved sign-in may be removed.
    is_taken = std::exchange(state->place_is_taken, state->place_is_taken && !enabled);
    if (!enabled) {
      state->remembered_generation.reset();
    } else if (!was_enabled) {
      // Ties remembering to the present sign-in; one that was remembered already keeps its
      // generation.
      state->remembered_generation = state->generation;
    }
    if (state->account) state->account->remembered = enabled;
    if (enabled && state->has_person()) refresh_token = state->tokens->refresh_token;
  }
  // Switching on with nobody signed in writes nothing yet. Unlike in remember_sign_in, a failure
  // here reaches the caller, who asked for the change.
  if (refresh_token) {
    // What was saved already may be a newer token of another engine.
    co_await save_sign_in(std::move(turn), *std::move(refresh_token),
                          was_enabled ? OldSignIn::keep : OldSignIn::replace);
  } else if (!enabled && !is_taken) {
    co_await remove_sign_in(std::move(turn));
  }
}

async::Awaitable<> restore_saved_sign_in(std::shared_ptr<Account> account) {
  std::uint64_t generation;
  {
    const auto state = co_await account->state.lock();
    // Marked under the lock before any waiting, so a second call returns at once and an account
    // tries this only one time.
    if (state->restore_attempted || state->phase != Phase::signed_out) co_return;
    state->restore_attempted = true;
    generation = state->generation;
  }

  // Held until the function returns, so no other turn can change the saved sign-in between reading
  // it and taking it over.
  const SavedSignInTurn turn = co_await take_saved_sign_in_turn(account);
  std::optional<SecretText> refresh_token;
  std::shared_ptr<const IdentityService> service;
  try {
    refresh_token = co_await async::blocking(load_saved_session);
    if (refresh_token) service = identity_service_settings();
  } catch (const EngineError&) {
    // What cannot be read stays for a later start, and the person can sign in anew.
  }
  // Covers both cases: nothing was saved, or reading it or the settings failed.
  if (!service) co_return;

  const auto executor = co_await boost::asio::this_coro::executor;
  const auto state = co_await account->state.lock();
  // The state was unlocked during the reading, and the person may have begun to sign in meanwhile.
  // That sign-in goes first, and the saved token is left alone.
  if (state->phase != Phase::signed_out || state->generation != generation) co_return;
  // From generation 3, all three become 4. The token came from the disk, so marking it as saved
  // keeps remember_sign_in from writing it again.
  state->remembered_generation = state->saved_generation = ++state->generation;
  state->phase = Phase::verifying;
  state->message = "Signing in with your saved session";
  state->factors.clear();
  state->account.reset();
  state->service = service;
  SignIn sign_in{.service = std::move(service), .generation = state->generation};
  sign_in.tokens.refresh_token = *std::move(refresh_token);
  // The state is still locked while the new task is stored, so nobody sees the phase verifying
  // without its task. The previous task is detached.
  std::exchange(state->task, async::spawn(executor, resume_saved_session(account, std::move(sign_in))))
      .detach("sign-in");
}

}  // namespace zelto::account
