/*
 * Ties two functions of upkeep to the command names under which the application calls them.
 */
#include "commands/families.hpp"
#include "upkeep/update_installation.hpp"

namespace zelto::commands {
namespace {

constexpr Command table[] = {
    command<upkeep::run_update_check>("update_check"),
    command<upkeep::install_update>("update_install"),
};

}  // namespace

const CommandFamily update_commands = table;

}  // namespace zelto::commands
