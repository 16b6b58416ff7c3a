/*
 * Brings this computer online under an identity, and takes it offline again. An identity is loaded
 * on a worker and then handed to the registration. Which one depends on the command and the
 * account: a personal profile's, the engine's shared one, or that of Rapid Assist.
 */
#include <filesystem>

#include "account/account_authorization.hpp"
#include "async/worker.hpp"
#include "base/text.hpp"
#include "commands/families.hpp"
#include "platform/computer_name.hpp"
#include "registration/computer/rapid_assist.hpp"
#include "registration/going_offline.hpp"
#include "registration/going_online.hpp"

namespace zelto::commands {
namespace {

using account::IdentityCell;

Awaitable<> remote_register(const EngineCore& core) {
  std::error_code unknown;
  // Stands before the account and the identity are touched, so a computer that waits for its
  // removal does not register anew.
  require(!std::filesystem::exists(session::pending_self_removal_path(core), unknown),
          "This computer is being removed from Zelto Remote. It is removed as soon as it is online.");
  const auto person = co_await account::current_account_authorization(core.account);
  // Takes copies of the cell's pointer and of the person's identity, since it runs on a worker.
  // Both branches give the same pointer type, so the rest need not know which identity it got.
  const auto open = [own = core.device_identity, person = person.identity] {
    // A personal identity stays out of the engine's cell: a company must never get to know it.
    if (person.is_personal()) {
      return std::make_shared<IdentityCell>(account::load_enrolled_device_identity(person.profile, false));
    }
    account::ensure_device_identity_loaded(*own, false);
    return own;
  };
  auto identity = co_await async::on_worker(open, "Saved identity could not be loaded");
  co_await registration::connect_device(core, std::move(identity));
}

/// Whatever the application gives instead of a name is no mistake.
std::string chosen_name(const CommandArgs& args) {
  // A value that cannot be read as text ends in the `catch`, and one of blanks falls through; both
  // lead to the computer's name. A usable name is returned as it came: trimming serves the test
  // only.
  try {
    auto name = args.find("device_name").read<std::string>();
    if (!trim(name).empty()) return name;
  } catch (const json::Error&) {
  }
  return platform::computer_name();
}

Awaitable<std::uint32_t> rapid_assist_start(const EngineCore& core, const CommandArgs& args) {
  std::string name = chosen_name(args);
  // Puts the identity into a new cell at each start, so `core.device_identity` is left as it is.
  auto identity =
      co_await async::on_worker([] { return std::make_shared<IdentityCell>(account::load_rapid_assist_identity()); },
                                "Rapid Assist identity storage is unavailable");
  co_return co_await registration::start_support_host(core, std::move(name), std::move(identity));
}

Awaitable<> remote_disconnect(const EngineCore& core) {
  return registration::disconnect_device(core);
}

constexpr Command table[] = {
    command<rapid_assist_start>("rapid_assist_start"),
    command<remote_disconnect>("remote_disconnect"),
    command<remote_register>("remote_register"),
};

}  // namespace

const CommandFamily registration_commands = table;

}  // namespace zelto::commands
