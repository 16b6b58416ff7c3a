#include <algorithm>
#include <string>

#include "base/deployment.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "commands/families.hpp"
#include "session/meeting_room.hpp"

namespace zelto::commands {
namespace {

/// A room's code, for a host followed by "." and the host's key.
bool names_meeting_room(std::string_view text) {
  const std::size_t dot = text.find('.');
  if (!session::is_meeting_room_code(text.substr(0, dot))) return false;
  if (dot == std::string_view::npos) return true;
  const std::string_view key = text.substr(dot + 1);
  return key.size() == 32 && std::ranges::all_of(key, is_hex_digit);
}

SecretText meeting_link(const CommandArgs& args) {
  const std::string rooms = deployment().meeting_service + "/meet/#";
  SecretText link = arg_text(args, "link");
  require(link.view().starts_with(rooms) && names_meeting_room(link.view().substr(rooms.size())),
          "This is not a Zelto Meet link");
  return link;
}

constexpr Command table[] = {
    command<meeting_link>("meeting_link"),
};

}  // namespace

const CommandFamily meeting_commands = table;

}  // namespace zelto::commands
