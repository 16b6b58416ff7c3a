/*
 * Exchanges refresh tokens one at a time: the handover lock keeps order within this engine and a
 * file lock among several. The saved token is read after the wait for the file lock, so that what
 * another engine has written meanwhile is seen. New tokens go into the caller's SignIn first, then
 * into the shared state if it is still the same sign-in, and at last to the disk.
 */
#include "account/token_exchange.hpp"

#include <algorithm>
#include <vector>

#include "account/remembered_sign_in.hpp"
#include "account/saved_sign_in.hpp"
#include "async/blocking.hpp"
#include "backend/service_address.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;

async::Awaitable<backend::Tokens> request_new_tokens(const SignIn& sign_in, const SecretText& refresh_token) {
  return request_tokens(*sign_in.service, {.path = "/auth/v1/token?grant_type=refresh_token",
                                           .body = json::object({{"refresh_token", refresh_token}})});
}

bool is_other_person(const SignIn& sign_in, const backend::Tokens& tokens) {
  const json::Value claims = backend::read_token_claims(tokens.access_token);
  // While no user is known yet, nobody counts as another person.
  return sign_in.user && claims["sub"].text() != sign_in.user->text();
}

/// Another engine needs some seconds at most, unless somebody has stopped its process.
async::Awaitable<platform::FileLock> keep_other_engines_out(async::Clock clock) {
  const BootInstant end = clock.now() + 30s;
  while (true) {
    auto lock = co_await async::blocking(try_lock_saved_session);
    // After 30 s the empty lock is returned, and the exchange goes on without it.
    if (lock || clock.now() >= end) co_return lock;
    co_await take(clock.after(100ms));
  }
}

async::Awaitable<> adopt(std::shared_ptr<Account> account, SignIn& sign_in, std::optional<SecretText> saved,
                         backend::Tokens tokens) {
  sign_in.tokens = std::move(tokens);
  const auto state = co_await account->state.lock();
  // If saving fails, the spent token stays on the disk, and this mark keeps the next exchange from
  // sending it again.
  state->worthless_token = std::move(saved);
  if (state->generation == sign_in.generation && state->tokens) {
    state->tokens->refresh_token = sign_in.tokens.refresh_token;
  }
}

/// The place on the disk belongs to whoever signed in last.
async::Awaitable<> leave_place_to_another(std::shared_ptr<Account> account, std::uint64_t generation) {
  const auto state = co_await account->state.lock();
  if (state->remembered_generation != generation) co_return;
  state->place_is_taken = true;
  state->remembered_generation.reset();
  if (state->account) state->account->remembered = false;
}

/// False when it turns out that another person stays signed in here.
///
/// The saved token comes first, since a service may take the second use of an older one for theft and end the sign-in
/// everywhere.
async::Awaitable<bool> exchange_saved_token(std::shared_ptr<Account> account, SignIn& sign_in) {
  platform::FileLock lock = co_await keep_other_engines_out(account->clock);
  const auto worthless = (co_await account->state.lock())->worthless_token;
  std::vector<SecretText> refused;
  std::exception_ptr refusal;
  // Say the disk holds B and memory A. B is sent first; if it is refused and still lies there, A
  // follows. If A is refused too, the third round finds nothing untried, puts B into the sign-in
  // and throws the last refusal. A token that appears on the disk meanwhile is tried as well.
  while (true) {
    const auto saved = co_await async::blocking(find_saved_session);
    const auto is_untried = [&](const SecretText& token) { return std::ranges::count(refused, token) == 0; };
    const bool is_of_use = saved && saved != worthless && is_untried(*saved);
    const SecretText token = is_of_use ? *saved : sign_in.tokens.refresh_token;
    if (!is_untried(token)) {
      if (saved) sign_in.tokens.refresh_token = *saved;
      std::rethrow_exception(refusal);
    }
    std::optional<backend::Tokens> fresh;
    try {
      fresh = co_await request_new_tokens(sign_in, token);
    } catch (const EngineError& failure) {
      // Any other failure, such as an outage, says nothing about the token.
      if (failure.cause != Cause::refused) throw;
      refusal = std::current_exception();
      refused.push_back(token);
    }
    if (!fresh) continue;

    // The file lock goes along, so it is held until the new token is saved.
    RenewedToken renewed{saved, fresh->refresh_token, std::move(lock)};
    if (is_other_person(sign_in, *fresh)) {
      co_await leave_place_to_another(account, sign_in.generation);
      // The exchange has spent the other person's token, so its successor must be saved, though
      // not under this sign-in's generation.
      co_await save_renewed_token(account, std::nullopt, std::move(renewed));
      co_return false;
    }
    co_await adopt(account, sign_in, saved, *std::move(fresh));
    co_await save_renewed_token(account, sign_in.generation, std::move(renewed));
    co_return true;
  }
}

}  // namespace

async::Awaitable<> exchange_refresh_token(std::shared_ptr<Account> account, SignIn& sign_in) {
  const auto handover = co_await account->handover.lock();
  bool is_saved;
  {
    const auto state = co_await account->state.lock();
    state->check_generation(sign_in.generation);
    is_saved = state->remembered_generation == sign_in.generation;
  }
  // False means the saved token was another person's, and this sign-in's own one is used below.
  if (is_saved && co_await exchange_saved_token(account, sign_in)) co_return;
  // The person may have chosen meanwhile to stay signed in: then the old one lies on the disk.
  co_await replace_tokens(account, sign_in, co_await request_new_tokens(sign_in, sign_in.tokens.refresh_token));
}

async::Awaitable<> replace_tokens(std::shared_ptr<Account> account, SignIn& sign_in, backend::Tokens tokens) {
  // Copied first, because adopt overwrites it.
  const SecretText old = sign_in.tokens.refresh_token;
  co_await adopt(account, sign_in, old, std::move(tokens));
  co_await save_renewed_token(account, sign_in.generation, {old, sign_in.tokens.refresh_token, {}});
}

}  // namespace zelto::account
