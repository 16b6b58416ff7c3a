#include "backend/service_config.hpp"
#include "commands/families.hpp"

namespace zelto::commands {
namespace {

bool remote_signup_available() {
  return backend::built_in_service_config().customer_signup;
}

constexpr Command table[] = {
    command<remote_signup_available>("remote_signup_available"),
};

}  // namespace

const CommandFamily account_commands = table;

}  // namespace zelto::commands
