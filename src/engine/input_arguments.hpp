/*
 * Turns the text arguments of an input call into a session id and an event, with a fixed sentence
 * for text that does not parse.
 */
#pragma once

#include <string_view>

#include "base/error.hpp"
#include "base/uuid.hpp"
#include "wire/input_event.hpp"

namespace zelto::engine {

inline Uuid parse_session_identifier(std::string_view text) {
  return require(Uuid::parse(text), "Invalid identifier");
}

inline wire::InputEvent parse_input_event(std::string_view text) {
  return require(wire::parse_input_event_text(text), "Invalid input event");
}

}  // namespace zelto::engine
