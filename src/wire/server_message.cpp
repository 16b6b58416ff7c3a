/*
 * Builds names for people from the enums' JSON words, and messages from text; both rest on the
 * JSON tables.
 */
#include "wire/server_message.hpp"

namespace zelto::wire {
namespace {

template <json::HasWords Enum>
std::string capitalized(Enum value) {
  std::string name(json::word_of(value));
  // Needs a first letter from a to z: "busy" becomes "Busy".
  name.front() = static_cast<char>(name.front() - 'a' + 'A');
  return name;
}

}  // namespace

std::string name_of(CloseReason reason) {
  return capitalized(reason);
}

std::string name_of(ServiceErrorCode code) {
  return capitalized(code);
}

std::optional<ServerMessage> parse_server_message_text(std::string_view text) {
  return json::try_read<ServerMessage>(text);
}

}  // namespace zelto::wire
