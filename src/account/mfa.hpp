#pragma once

#include <memory>

#include "account/account_state.hpp"

namespace zelto::account {

/// Confirms a sign-in with the current code of one of the person's factors.
async::Awaitable<> verify_mfa(std::shared_ptr<Account> account, Uuid factor, SecretText code);

}  // namespace zelto::account
