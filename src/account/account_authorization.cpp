/*
 * Hands out the access token, the service and the identity of the signed-in person, all read under
 * one lock of the account's state so that they belong together.
 */
#include "account/account_authorization.hpp"

namespace zelto::account {

async::Awaitable<AccountAuthorization> current_account_authorization(std::shared_ptr<Account> account,
                                                                     std::optional<ProtectedOperation> operation) {
  const auto state = co_await account->state.lock();
  constexpr const char* nobody = "A current, verified Zelto sign-in is required";
  require(state->has_person(), nobody);
  require(account_unix_time_now(account->clock) < state->authorization_expiry, nobody);
  // Registered while the state is still locked, so the sign-in can't change between the checks
  // above and this.
  if (operation) register_account_operation(state->operations, *operation);
  require(state->tokens.has_value(), "Sign-in expired");
  const auto& identity = require(state->authorization, "Account authorization unavailable");
  require(state->service != nullptr, "Identity service unavailable");
  co_return AccountAuthorization{state->tokens->access_token, state->service->data, identity};
}

}  // namespace zelto::account
