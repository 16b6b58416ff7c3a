#pragma once

#include <memory>

#include "account/account_state.hpp"

namespace zelto::account {

/// Keeps a sign-in alive for as long as it lasts. That of a person who stays signed in also outlasts an identity
/// service that is out of reach.
async::Awaitable<> keep_session_fresh(std::shared_ptr<Account> account, std::uint64_t generation);

/// Continues a sign-in of an earlier run of the engine, of which only the refresh token is left.
async::Awaitable<> resume_saved_session(std::shared_ptr<Account> account, SignIn sign_in);

}  // namespace zelto::account
