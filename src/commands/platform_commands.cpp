#include "commands/families.hpp"

namespace zelto::commands {
namespace {

/// This system asks nobody before a program sees the screen or moves the pointer.
bool is_granted() {
  return true;
}

constexpr Command table[] = {
    command<is_granted>("screen_access"),
    command<is_granted>("request_screen_access"),
    command<is_granted>("request_input_access"),
};

}  // namespace

const CommandFamily platform_commands = table;

}  // namespace zelto::commands
