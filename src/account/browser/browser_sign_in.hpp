#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "account/account_state.hpp"

namespace zelto::account {

/// Begins a sign-in and gives the address that the browser has to open. The code comes back to a private port, or to
/// the application at its own address, which it then names. Without a provider the deployment's own one is asked.
async::Awaitable<SecretText> start_browser_sign_in(std::shared_ptr<Account> account, std::optional<SecretText> provider,
                                                   std::optional<SecretText> app_callback);

/// Takes the address by which the identity service called the application back.
async::Awaitable<> complete_sign_in_from_callback(std::shared_ptr<Account> account, SecretText address);

/// The providers with which people can sign in now.
async::Awaitable<std::vector<std::string>> sign_in_providers();

}  // namespace zelto::account
