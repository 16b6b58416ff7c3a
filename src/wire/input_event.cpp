/*
 * Reads an event from JSON text and turns it into the input for the host. Ranges such as button
 * numbers are left to `input_event_is_invalid`.
 */
#include "wire/input_event.hpp"

#include <concepts>

namespace zelto::wire {

std::optional<InputEvent> parse_input_event_text(std::string_view text) {
  return json::try_read<InputEvent>(text);
}

std::optional<Input> input_from_event(const InputEvent& event, std::uint16_t display) {
  return std::visit(
      [&]<class Event>(const Event& given) -> std::optional<Input> {
        if constexpr (std::same_as<Event, input::Position>) {
          // The event has no display of its own.
          return input::Pointer{display, given.x, given.y};
        } else if constexpr (std::constructible_from<Input, const Event&>) {
          return given;
        } else {
          // SelectDisplay and Action end here.
          return std::nullopt;
        }
      },
      event);
}

}  // namespace zelto::wire
