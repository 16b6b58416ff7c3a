#include "commands/dispatcher.hpp"

#include <fmt/format.h>

#include "base/error.hpp"
#include "commands/families.hpp"

namespace zelto::commands {
namespace {

const Command& find_command(std::span<const CommandFamily> families, std::string_view name) {
  for (const CommandFamily family : families) {
    for (const Command& command : family) {
      if (command.name == name) return command;
    }
  }
  throw EngineError(fmt::format("Unknown command: {}", name));
}

}  // namespace

std::span<const CommandFamily> all_command_families() {
  static const CommandFamily families[] = {
      account_commands,      assistant_commands, chat_commands,         company_commands, company_device_commands,
      device_admin_commands, device_commands,    file_commands,         helper_commands,  meeting_commands,
      platform_commands,     recording_commands, registration_commands, removal_commands, session_commands,
      settings_commands,     staff_commands,     update_commands,
  };
  return families;
}

Awaitable<SecretText> dispatch_command(std::span<const CommandFamily> families, EngineCore core, std::string name,
                                       SecretText args) {
  // Arguments that are no object are reported before an unknown name.
  const CommandArgs parsed = parse_command_arguments(std::move(args));
  co_return co_await find_command(families, name).run(core, parsed);
}

}  // namespace zelto::commands
