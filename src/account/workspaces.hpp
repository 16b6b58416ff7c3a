#pragma once

#include <functional>
#include <memory>
#include <string>

#include "account/account_state.hpp"

// A person can have a personal space and belong to a company. One of the two is the workspace of the moment.
namespace zelto::account {

async::Awaitable<> switch_account_workspace(std::shared_ptr<Account> account, bool personal);

/// Adds a personal space to a company account, and enters it.
async::Awaitable<> create_personal_account(std::shared_ptr<Account> account, SecretText name);

/// Gives a person who has neither a personal space, and with it a profile.
async::Awaitable<> complete_account_setup(std::shared_ptr<Account> account, SecretText name);

/// Lets `create` make a company at the data service for a person who has none, and enters it. Meanwhile nothing else
/// changes the sign-in.
async::Awaitable<> sign_up_company(std::shared_ptr<Account> account,
                                   std::function<async::Awaitable<>(const SignIn& sign_in)> create);

/// Finds out whether the person still has a company, after one was deleted: who has none can make another, and goes on
/// in their personal space.
async::Awaitable<> notice_deleted_company(std::shared_ptr<Account> account);

/// The page on which the person looks after that company.
async::Awaitable<std::string> company_settings_url(std::shared_ptr<Account> account, Uuid company);

}  // namespace zelto::account
