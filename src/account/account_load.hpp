#pragma once

#include <memory>
#include <vector>

#include "account/account_state.hpp"

namespace zelto::account {

/// Finds out who the holder of new tokens is and lets that person in, or asks for what is missing. Gives the identity
/// of a person who is in. A sign-in with a user is only continued by that user.
async::Awaitable<std::optional<backend::StaffIdentity>> load_account_state(std::shared_ptr<Account> account,
                                                                           SignIn sign_in);

/// The companies that the person looks after.
async::Awaitable<std::vector<backend::CompanyAdministration>> rpc_remote_my_company_administration(
    const IdentityService& service, std::string_view token);

}  // namespace zelto::account
