#include "commands/families.hpp"
#include "session/status_snapshot.hpp"

namespace zelto::commands {
namespace {

constexpr Command table[] = {
    command<session::build_remote_status>("remote_status"),
};

}  // namespace

const CommandFamily session_commands = table;

}  // namespace zelto::commands
