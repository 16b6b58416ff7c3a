#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/json.hpp"
#include "wire/input_packet.hpp"

namespace zelto::wire {

namespace input {

/// A place on the display that the viewer looks at.
struct Position {
  std::uint16_t x = 0;
  std::uint16_t y = 0;
};

struct SelectDisplay {
  std::uint16_t index = 0;
};

/// Something that the host offers to do, such as "lock" or "quality:speed".
struct Action {
  std::string name;
};

constexpr auto json_record(json::Tag<Text>) {
  return json::strict_record(json::field("text", &Text::text));
}
constexpr auto json_record(json::Tag<Key>) {
  return json::strict_record(json::field("usage", &Key::usage), json::field("down", &Key::down));
}
constexpr auto json_record(json::Tag<Position>) {
  return json::strict_record(json::field("x", &Position::x), json::field("y", &Position::y));
}
constexpr auto json_record(json::Tag<Button>) {
  return json::strict_record(json::field("button", &Button::button), json::field("down", &Button::down));
}
constexpr auto json_record(json::Tag<ButtonClick>) {
  return json::strict_record(json::field("button", &ButtonClick::button), json::field("down", &ButtonClick::down),
                             json::field("clicks", &ButtonClick::clicks));
}
constexpr auto json_record(json::Tag<Wheel>) {
  return json::strict_record(json::field("horizontal", &Wheel::horizontal), json::field("vertical", &Wheel::vertical));
}
constexpr auto json_record(json::Tag<SelectDisplay>) {
  return json::strict_record(json::field("index", &SelectDisplay::index));
}
constexpr auto json_record(json::Tag<Action>) {
  return json::strict_record(json::field("name", &Action::name));
}

}  // namespace input

/// What the application hands in for a running session: input for the host, or a wish of the viewer.
using InputEvent = std::variant<input::Text, input::Key, input::Position, input::Button, input::ButtonClick,
                                input::Wheel, input::ReleaseAll, input::SelectDisplay, input::Action>;

namespace input {

constexpr auto json_tagged(json::Tag<InputEvent>) {
  return json::tagged("kind", json::alternative<Text>("text"), json::alternative<Key>("key"),
                      json::alternative<Position>("pointer"), json::alternative<Button>("button"),
                      json::alternative<ButtonClick>("button_click"), json::alternative<Wheel>("wheel"),
                      json::alternative<ReleaseAll>("release_all"), json::alternative<SelectDisplay>("select_display"),
                      json::alternative<Action>("action"));
}

}  // namespace input

/// Nothing when the text is no event. The rules for values that cross are those of `input_event_is_invalid`.
std::optional<InputEvent> parse_input_event_text(std::string_view text);

/// The packet that an event stands for; nothing for those that are no input. `display` is the one that a pointer moves
/// on.
std::optional<Input> input_from_event(const InputEvent& event, std::uint16_t display);

}  // namespace zelto::wire
