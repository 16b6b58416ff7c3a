/*
 * Lets people of the support team save notes in tickets and manage rollout tokens through the
 * backend. Each command first obtains an authorization, then sends one request with the backend
 * and access token found in it. Saving a note and creating a token ask for staff_authorization,
 * while listing and revoking make do with current_account_authorization. A request without a
 * result ends in the sentence given to `require`.
 */
#include "backend/staff_tools.hpp"
#include "base/text.hpp"
#include "commands/asking_person.hpp"
#include "commands/families.hpp"
#include "commands/install_commands.hpp"

// Support tickets, and tokens by which many computers of a company enrol themselves.
namespace zelto::commands {
namespace {

// Authorization comes before the arguments are read, so a person who lacks it gets that sentence
// even if the ticket is missing too. The ticket number is trimmed; the note goes out as written.
Awaitable<std::string> ticket_note(const EngineCore& core, const CommandArgs& args) {
  const auto person =
      co_await staff_authorization(core, "Saving in a ticket requires an MFA-verified Zelto team account");
  const SecretText ticket = arg_text(args, "ticket");
  const SecretText note = arg_text(args, "note");
  const auto remote_id = arg_optional_u32(args, "remote_id");
  const auto saved = require(
      co_await backend::rpc_remote_ticket_note(person.backend, person.access_token, trim(ticket), note, remote_id),
      "The note was not saved: check the ticket number");
  // Ticket number "12" with the title "Printer" gives "12 · Printer".
  co_return saved.ticket_number + " \u00b7 " + saved.title;
}

Awaitable<std::vector<backend::RolloutToken>> rollout_list(const EngineCore& core, const CommandArgs& args) {
  const auto person = co_await current_account_authorization(core.account);
  const Uuid company = arg_uuid(args, "company");
  co_return require(co_await backend::rpc_remote_rollout_tokens(person.backend, person.access_token, company),
                    "Rollout tokens are unavailable");
}

Awaitable<json::Value> rollout_create(const EngineCore& core, const CommandArgs& args) {
  const auto person = co_await staff_authorization(core, "Rollout requires an MFA-verified Zelto team account");
  const SecretText label = arg_text(args, "label");
  const Uuid company = arg_uuid(args, "company");
  // Both numbers are read as 16-bit values, so neither can exceed 65535.
  const std::uint16_t days = arg_u16(args, "days");
  const std::uint16_t computers = arg_u16(args, "computers");
  // The new token is not returned as such: it goes on to install_commands, whose JSON is the
  // answer.
  co_return co_await install_commands(require(co_await backend::rpc_remote_create_rollout_token(
                                                  person.backend, person.access_token, company, label, days, computers),
                                              "The rollout token could not be created"));
}

Awaitable<bool> rollout_revoke(const EngineCore& core, const CommandArgs& args) {
  const auto person = co_await current_account_authorization(core.account);
  const Uuid id = arg_uuid(args, "id");
  co_return require(co_await backend::rpc_remote_revoke_rollout_token(person.backend, person.access_token, id),
                    "The rollout token could not be revoked");
}

constexpr Command table[] = {
    command<ticket_note>("ticket_note"),
    command<rollout_list>("rollout_list"),
    command<rollout_create>("rollout_create"),
    command<rollout_revoke>("rollout_revoke"),
};

}  // namespace

const CommandFamily staff_commands = table;

}  // namespace zelto::commands
