#pragma once

#include <cstdint>
#include <string>

#include "base/json.hpp"

namespace zelto::session {

/// One line of the chat between the two sides of a session.
struct ChatMessage {
  std::uint64_t id = 0;  // counts the lines of one chat
  bool mine = false;
  std::string text;
};
constexpr auto json_record(json::Tag<ChatMessage>) {
  return json::record(json::field("id", &ChatMessage::id), json::field("mine", &ChatMessage::mine),
                      json::field("text", &ChatMessage::text));
}

}  // namespace zelto::session
