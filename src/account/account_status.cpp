#include "account/account_status.hpp"

#include "account/account_state.hpp"

namespace zelto::account {
namespace {

/// As long as something renews the sign-in, its end is not for others to decide.
bool is_renewed(const AccountState& state) {
  return state.has_person() && !state.keep_alive.expired();
}

}  // namespace

async::Awaitable<SignInStatus> read_account_status(std::shared_ptr<Account> account) {
  const auto state = co_await account->state.lock();
  if (state->tokens && account->clock.unix_now() >= state->authorization_expiry && !is_renewed(*state)) {
    revoke_account_operations(*state);
    state->phase = Phase::error;
    state->message = "Account authorization expired; sign in again";
  }
  co_return SignInStatus{state->phase, state->message, state->account, state->factors};
}

async::Awaitable<bool> remembered_sign_in_flag(std::shared_ptr<Account> account) {
  co_return (co_await account->state.lock())->restored;
}

}  // namespace zelto::account
