/*
 * Hands out consistent copies of the sign-in and tears it down. A step takes what it needs through
 * current_sign_in, works without the lock, and reports a failure through fail_sign_in_attempt,
 * which does nothing once the generation has moved on.
 */
#include "account/account_state.hpp"

namespace zelto::account {

std::shared_ptr<Account> new_account_state() {
  return std::make_shared<Account>();
}

std::uint64_t account_unix_time_now(const async::Clock& clock) {
  const std::uint64_t now = clock.unix_now();
  require(now != 0, "System clock is unavailable");
  return now;
}

SignIn current_sign_in(const AccountState& state) {
  // Each missing part has its own sentence. The user is demanded here, although SignIn itself may
  // lack one before the first answer.
  require(state.service != nullptr, "Identity service unavailable");
  return {.service = state.service,
          .generation = state.generation,
          .tokens = require(state.tokens, "Sign-in expired"),
          .user = require(state.user, "Sign-in identity unavailable")};
}

// Leaves the generation as it is, so outdating steps that still wait is up to the caller.
void revoke_account_operations(AccountState& state) {
  cancel_account_operations(state.operations);
  state.tokens.reset();
  state.user.reset();
  state.authorization.reset();
  state.authorization_expiry = 0;
  state.refresh_time = 0;
  state.account.reset();
  state.factors.clear();
  state.mfa_attempts = 0;
}

async::Awaitable<> fail_sign_in_attempt(std::shared_ptr<Account> account, std::uint64_t generation,
                                        std::string message) {
  const auto state = co_await account->state.lock();
  if (state->generation != generation) co_return;
  revoke_account_operations(*state);
  state->phase = Phase::error;
  state->message = std::move(message);
}

}  // namespace zelto::account
