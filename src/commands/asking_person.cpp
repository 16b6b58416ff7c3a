/*
 * Reads the current account authorization and ends the command with the caller's sentence when the
 * person is not staff or has changed.
 */
#include "commands/asking_person.hpp"

namespace zelto::commands {

Awaitable<AccountAuthorization> staff_authorization(const EngineCore& core, std::string_view sentence) {
  auto person = co_await current_account_authorization(core.account);
  require(person.identity.is_staff, sentence);
  co_return person;
}

Awaitable<> require_same_account(const EngineCore& core, const AccountAuthorization& before,
                                 std::string_view sentence) {
  const auto now = co_await current_account_authorization(core.account);
  // Losing staff standing in between fails the check; gaining it does not.
  const bool is_as_trusted = now.identity.is_staff || !before.identity.is_staff;
  require(now.identity.profile == before.identity.profile && is_as_trusted, sentence);
}

}  // namespace zelto::commands
