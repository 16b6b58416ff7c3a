#pragma once

#include <cstdint>
#include <variant>

#include "base/secret.hpp"

namespace zelto::media {

/// A place on a display: 0 is its left or top edge, 65535 its right or bottom one.
struct PointerPosition {
  std::uint16_t display;  // its index among the displays that the session may use
  std::uint16_t x;
  std::uint16_t y;
};

/// Buttons are 1 left, 2 middle, 3 right, 4 back and 5 forward.
struct ButtonEvent {
  std::uint8_t button;
  bool down;
};

/// 120 is one notch; a value below that counts whole notches.
struct WheelEvent {
  std::int16_t horizontal;
  std::int16_t vertical;
};

/// A key by its USB usage.
struct KeyEvent {
  std::uint16_t usage;
  bool down;
};

struct TextEvent {
  SecretText text;
};

/// Lets go of everything that the session holds down.
struct ReleaseAll {};

/// A press or release that is part of a double or triple click.
struct ClickEvent {
  std::uint8_t button;
  std::uint8_t clicks;
  bool down;
};

/// What a viewer's hands do on the host.
using InputEvent = std::variant<PointerPosition, ButtonEvent, WheelEvent, KeyEvent, TextEvent, ReleaseAll, ClickEvent>;

/// True for an event that lets go of something. Those pass when nothing else may.
bool is_release(const InputEvent& event);

/// False for buttons, keys and texts that no host understands.
bool is_valid_input(const InputEvent& event);

}  // namespace zelto::media
