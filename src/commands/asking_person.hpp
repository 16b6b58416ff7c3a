#pragma once

#include "account/account_authorization.hpp"
#include "commands/command.hpp"

// For whom a command asks the services. Each of these ends it with the sentence when that is nobody who may.
namespace zelto::commands {

using account::AccountAuthorization;
using account::current_account_authorization;

/// Somebody of the operator's staff, with a second factor.
Awaitable<AccountAuthorization> staff_authorization(const EngineCore& core, std::string_view sentence);

/// For an answer that belongs to the person who asked: looks whether it is the same one still. Staff must still be
/// staff.
Awaitable<> require_same_account(const EngineCore& core, const AccountAuthorization& before, std::string_view sentence);

}  // namespace zelto::commands
