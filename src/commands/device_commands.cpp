#include <string>

#include "account/identity_cell.hpp"
#include "base/text.hpp"
#include "commands/families.hpp"
#include "commands/worker.hpp"

namespace zelto::commands {
namespace {

/// The name to show for this computer, made from the one that the application knows.
std::string this_computer_name(const CommandArgs& args) {
  constexpr std::size_t longest_name = 80;
  const SecretText given = arg_optional_text(args, "device_name").value_or(SecretText());
  std::string name;
  std::size_t characters = 0;
  for (std::string_view rest = given; !rest.empty() && characters < longest_name;) {
    const char32_t character = take_character(rest);
    if (is_control(character)) continue;
    append_character(name, character);
    ++characters;
  }
  const std::string_view trimmed = trim(name);
  return std::string(trimmed.empty() ? "This computer" : trimmed);
}

Awaitable<account::IdentitySummary> open_device_identity(const EngineCore& core, const CommandArgs& args) {
  const bool create = arg_bool(args, "create");
  return on_worker([cell = core.device_identity, create] { return account::open_device_identity(*cell, create); },
                   "Identity worker failed");
}

constexpr Command table[] = {
    command<open_device_identity>("open_device_identity"),
    command<this_computer_name>("this_computer_name"),
};

}  // namespace

const CommandFamily device_commands = table;

}  // namespace zelto::commands
