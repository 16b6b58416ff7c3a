/*
 * Serves the commands for startup, connection preferences, diagnostics, legal pages and approved
 * scripts. A handler takes what it needs from CommandArgs or the engine core, and work that may
 * block goes through async::on_worker or async::blocking instead of running in the coroutine. The
 * sentence given to on_worker describes the failure of that job. The table at the end ties each
 * function to the name it is called by, so a new handler has no effect until it is entered there.
 */
#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "account/account_status.hpp"
#include "account/connection_prefs.hpp"
#include "async/worker.hpp"
#include "base/deployment.hpp"
#include "base/product.hpp"
#include "commands/families.hpp"
#include "platform/autostart.hpp"
#include "platform/log.hpp"
#include "upkeep/approved_scripts.hpp"
#include "upkeep/device_health.hpp"
#include "upkeep/diagnostics.hpp"

namespace zelto::commands {
namespace {

using account::idle_timeout_pref;
using account::relay_only_pref;

/// What cannot be found out counts as off: the application needs the other settings all the same.
Awaitable<bool> starts_with_desktop() try {
  co_return co_await async::on_worker(platform::autostart_enabled, "The startup setting is unavailable");
} catch (const EngineError&) {
  // Only an EngineError turns into false; an exception of another type still reaches the caller.
  co_return false;
}

Awaitable<json::Value> startup_settings(const EngineCore& core) {
  const bool autostart = co_await starts_with_desktop();
  const account::SignInStatus status = co_await account::read_account_status(core.account);
  // Without an account `remembered` is false, because the check stops before it reads the account.
  // `restored` comes from a flag of its own and not from that status.
  co_return json::object({
      {"autostart", autostart},
      {"launched_at_startup", platform::launched_with_autostart()},
      {"remembered", status.account && status.account->remembered},
      {"restored", co_await account::remembered_sign_in_flag(core.account)},
  });
}

Awaitable<> set_autostart(const CommandArgs& args) {
  const bool enable = arg_bool(args, "enabled");
  // The closure holds a copy of the flag, so the job needs nothing of `args` while it runs
  // elsewhere.
  co_await async::on_worker([enable] { platform::set_autostart(enable); }, "Cannot change the startup setting");
}

Awaitable<json::Value> set_idle_timeout(const CommandArgs& args) {
  const std::uint32_t minutes = arg_u32(args, "minutes");
  co_await async::blocking([minutes] { account::set_idle_timeout_pref(minutes); });
  // Answers with what the getter reports after the write, not with the number that was asked for.
  // The await above has to end first.
  co_return json::object({{"idle_timeout_minutes", idle_timeout_pref()}});
}

Awaitable<json::Value> set_relay_only(const CommandArgs& args) {
  const bool enable = arg_bool(args, "enabled");
  co_await async::blocking([enable] { account::set_relay_only_pref(enable); });
  // Unlike the idle timeout, this echoes the argument and does not read the preference again.
  co_return json::object({{"relay_only", enable}});
}

json::Value get_connection_prefs() {
  const auto log_folder = platform::log_folder_path();
  // Without a log folder `log_dir` stays in the answer, holding an empty JSON value.
  return json::object({
      {"idle_timeout_minutes", idle_timeout_pref()},
      {"log_dir", log_folder ? json::Value(log_folder->string()) : json::Value()},
      {"relay_only", relay_only_pref()},
  });
}

Awaitable<upkeep::DiagnosticsFile> export_diagnostics() {
  return async::blocking([] { return upkeep::export_diagnostics(product::version); });
}

Awaitable<upkeep::DeviceHealth> device_health() {
  return async::on_worker(upkeep::collect_device_health, "Device health task failed");
}

// Page "terms" with language "de" gives the web site's address followed by "/legal/terms?lang=de".
// An unknown page is an error, but a missing or unknown language falls back to the first in the
// list, "en", so the order of `languages` matters.
std::string legal_url(const CommandArgs& args) {
  constexpr std::array<std::pair<std::string_view, std::string_view>, 6> pages = {{
      {"dpa", "/legal/dpa"},
      {"terms", "/legal/terms"},
      {"privacy", "/legal/privacy"},
      {"subprocessors", "/legal/subprocessors"},
      {"legal", "/legal"},
      {"company-data", "/app/settings"},
  }};
  constexpr std::array<std::string_view, 4> languages = {"en", "de", "fr", "it"};

  const SecretText name = arg_text(args, "page");
  const auto asked = arg_optional_text(args, "lang");
  const auto page = std::ranges::find(pages, name.view(), [](const auto& entry) { return entry.first; });
  require(page != pages.end(), "Unknown page");
  // A missing language becomes an empty text, which matches no entry and so takes the same
  // fallback as an unknown one.
  const auto language = std::ranges::find(languages, asked ? asked->view() : "");
  return fmt::format("{}{}?lang={}", deployment().web_site, page->second,
                     language == languages.end() ? languages.front() : *language);
}

Awaitable<upkeep::ApprovedScriptRun> run_approved_script(const CommandArgs& args) {
  // The id is copied out of the temporary SecretText before that is gone, then moved into the
  // closure, which therefore owns what it reads on the worker.
  std::string id(arg_text(args, "id").view());
  return async::on_worker([id = std::move(id)] { return upkeep::run_approved_script_by_id(id); },
                          "Script execution task failed");
}

constexpr Command table[] = {
    command<startup_settings>("startup_settings"),
    command<set_autostart>("set_autostart"),
    command<set_idle_timeout>("set_idle_timeout"),
    command<set_relay_only>("set_relay_only"),
    command<get_connection_prefs>("get_connection_prefs"),
    command<export_diagnostics>("export_diagnostics"),
    command<device_health>("device_health"),
    command<legal_url>("legal_url"),
    command<upkeep::approved_script_catalogue>("list_approved_scripts"),
    command<run_approved_script>("run_approved_script"),
};

}  // namespace

const CommandFamily settings_commands = table;

}  // namespace zelto::commands
