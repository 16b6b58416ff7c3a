#pragma once

#include <memory>

#include "account/account_state.hpp"

namespace zelto::account {

/// With this an operation acts for the signed-in person.
struct AccountAuthorization {
  SecretText access_token;
  backend::BackendClient backend;
  backend::StaffIdentity identity;
};

/// Ends with its sentence unless somebody is signed in. An operation that is given is told to end when that changes.
async::Awaitable<AccountAuthorization> current_account_authorization(
    std::shared_ptr<Account> account, std::optional<ProtectedOperation> operation = std::nullopt);

}  // namespace zelto::account
