#pragma once

#include <memory>

#include "account/account_state.hpp"

namespace zelto::account {

/// Changes the refresh token of a sign-in for new tokens. It serves once, so the new one takes its place wherever it
/// stood, whatever becomes of the rest.
///
/// Several engines may share the saved sign-in: a newer token of another one is taken over. When the service refuses
/// all, the sign-in holds the one that lies on the disk.
async::Awaitable<> exchange_refresh_token(std::shared_ptr<Account> account, SignIn& sign_in);

/// Puts tokens that the service has given for another reason into the place of the old ones, on the disk as well.
async::Awaitable<> replace_tokens(std::shared_ptr<Account> account, SignIn& sign_in, backend::Tokens tokens);

}  // namespace zelto::account
