#pragma once

#include <memory>

#include "account/account_state.hpp"

namespace zelto::account {

/// Changes the refresh token of a sign-in for new tokens. It can be used only once, so the new one takes its place
/// wherever it stood, whatever becomes of the rest.
async::Awaitable<backend::Tokens> exchange_refresh_token(std::shared_ptr<Account> account, const SignIn& sign_in);

/// Keeps a sign-in alive for as long as it lasts.
async::Awaitable<> keep_session_fresh(std::shared_ptr<Account> account, std::uint64_t generation);

/// Continues a sign-in of an earlier run of the engine, of which only the refresh token is left.
async::Awaitable<> resume_saved_session(std::shared_ptr<Account> account, SignIn sign_in);

}  // namespace zelto::account
