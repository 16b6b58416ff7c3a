/*
 * Exposes sign-in, account setup and workspace switching as named commands. Each function reads
 * its arguments from the JSON object and passes them to the account layer, usually with the shared
 * account state in `core.account`; what it returns becomes the command's answer. The table at the
 * end ties the functions to the names that callers use. Switching the workspace or adding a
 * personal one first requires the engine to be offline.
 */
#include "account/account_status.hpp"
#include "account/browser/browser_sign_in.hpp"
#include "account/browser/system_browser.hpp"
#include "account/failure_of.hpp"
#include "account/login_hint.hpp"
#include "account/mfa.hpp"
#include "account/remembered_sign_in.hpp"
#include "account/sign_in_options.hpp"
#include "account/sign_out.hpp"
#include "account/workspaces.hpp"
#include "backend/service_config.hpp"
#include "base/text.hpp"
#include "commands/families.hpp"

namespace zelto::commands {
namespace {

Awaitable<account::SignInStatus> account_status(const EngineCore& core) {
  // Restoring comes before reading, so that a saved sign-in can already count in the status.
  co_await account::restore_saved_sign_in(core.account);
  co_return co_await account::read_account_status(core.account);
}

/// A browser that does not open leaves no sign-in waiting for it.
Awaitable<> open_sign_in_page(const EngineCore& core, const SecretText& address) {
  // The failure is kept as a value because C++ does not allow `co_await` inside a catch handler,
  // and the sign-out below has to be awaited before the error goes on to the caller.
  const auto failure = co_await account::failure_of(account::open_system_browser(address));
  if (!failure) co_return;
  co_await account::sign_out(core.account);
  throw *failure;
}

// Starts the sign-in and answers with the address of its page, whether or not the browser is
// opened here. A caller that leaves out `open_browser` has to open the address itself.
Awaitable<SecretText> account_sign_in(const EngineCore& core, const CommandArgs& args) {
  auto provider = arg_optional_text(args, "provider");
  auto app_callback = arg_optional_text(args, "app_callback");
  SecretText address =
      co_await account::start_browser_sign_in(core.account, std::move(provider), std::move(app_callback));
  address = account::add_login_hint(address, arg_optional_text(args, "login_hint"));
  if (arg_optional_bool(args, "open_browser").value_or(false)) co_await open_sign_in_page(core, address);
  co_return address;
}

Awaitable<> account_callback(const EngineCore& core, const CommandArgs& args) {
  return account::complete_sign_in_from_callback(core.account, arg_text(args, "url"));
}

Awaitable<std::vector<std::string>> account_providers() {
  return account::sign_in_providers();
}

Awaitable<json::Value> sign_in_options(const CommandArgs& args) {
  return account::fetch_sign_in_options(SecretText(trim(arg_text(args, "email"))));
}

Awaitable<> account_verify(const EngineCore& core, const CommandArgs& args) {
  // Read in a statement of its own because C++ leaves the evaluation order of call arguments open.
  // When both values are missing, the refusal names `factor`.
  const Uuid factor = arg_uuid(args, "factor");
  return account::verify_mfa(core.account, factor, arg_text(args, "code"));
}

// Giving up a sign-in is a sign-out, the same step that follows a browser that does not open.
Awaitable<> account_cancel(const EngineCore& core) {
  return account::sign_out(core.account);
}

Awaitable<> account_setup(const EngineCore& core, const CommandArgs& args) {
  return account::complete_account_setup(core.account, arg_text(args, "name"));
}

Awaitable<> account_workspace(const EngineCore& core, const CommandArgs& args) {
  // The offline check comes before `personal` is read, so an engine that is online gets this
  // sentence even when the argument is missing.
  require(co_await engine_is_offline(core), "Go offline before switching between company and personal devices");
  co_await account::switch_account_workspace(core.account, arg_bool(args, "personal"));
}

Awaitable<> account_create_personal(const EngineCore& core, const CommandArgs& args) {
  require(co_await engine_is_offline(core), "Go offline before adding a personal space");
  co_await account::create_personal_account(core.account, arg_text(args, "name"));
}

Awaitable<> set_stay_signed_in(const EngineCore& core, const CommandArgs& args) {
  return account::set_stay_signed_in(core.account, arg_bool(args, "enabled"));
}

Awaitable<std::string> company_settings_url(const EngineCore& core, const CommandArgs& args) {
  return account::company_settings_url(core.account, arg_uuid(args, "company_id"));
}

bool remote_signup_available() {
  return backend::built_in_service_config().customer_signup;
}

constexpr Command table[] = {
    command<account_status>("account_status"),
    command<account_sign_in>("account_sign_in"),
    command<account_callback>("account_callback"),
    command<account_providers>("account_providers"),
    command<sign_in_options>("sign_in_options"),
    command<account_verify>("account_verify"),
    command<account_cancel>("account_cancel"),
    command<account_setup>("account_setup"),
    command<account_workspace>("account_workspace"),
    command<account_create_personal>("account_create_personal"),
    command<set_stay_signed_in>("set_stay_signed_in"),
    command<company_settings_url>("company_settings_url"),
    command<remote_signup_available>("remote_signup_available"),
};

}  // namespace

const CommandFamily account_commands = table;

}  // namespace zelto::commands
