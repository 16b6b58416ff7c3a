#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <tuple>
#include <variant>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::wire {

namespace input {

/// A place on one of the host's displays. 0 is its left or upper edge, 65535 its right or lower one.
struct Pointer {
  std::uint16_t display = 0;
  std::uint16_t x = 0;
  std::uint16_t y = 0;
  bool operator==(const Pointer&) const = default;
};

/// 1 left, 2 middle, 3 right, 4 back, 5 forward.
struct Button {
  std::uint8_t button = 0;
  bool down = false;
  bool operator==(const Button&) const = default;
};

/// In the units of the host's system: a notch is 120, away from the person and to the right are positive.
struct Wheel {
  std::int16_t horizontal = 0;
  std::int16_t vertical = 0;
  bool operator==(const Wheel&) const = default;
};

/// A key by its number on the keyboard page of the USB HID usage tables.
struct Key {
  std::uint16_t usage = 0;
  bool down = false;
  bool operator==(const Key&) const = default;
};

/// Characters to be typed.
struct Text {
  SecretText text;
  bool operator==(const Text&) const = default;
};

/// Lets go of every key and button that the viewer holds.
struct ReleaseAll {
  bool operator==(const ReleaseAll&) const = default;
};

/// A button that belongs to a multiple click: 1 single, 2 double, 3 triple.
struct ButtonClick {
  std::uint8_t button = 0;
  bool down = false;
  std::uint8_t clicks = 0;
  bool operator==(const ButtonClick&) const = default;
};

}  // namespace input

/// One keyboard, mouse or text event on its way from the viewer to the host. Every valid event has exactly one form on
/// the wire. The order of the alternatives is part of it.
using Input = std::variant<input::Pointer, input::Button, input::Wheel, input::Key, input::Text, input::ReleaseAll,
                           input::ButtonClick>;

inline constexpr std::string_view input_packet_error_text = "invalid, oversized, or noncanonical input packet";

bool input_event_is_invalid(const Input& input);

/// Nothing for an invalid event.
std::optional<SecretBytes> encode_input_packet(const Input& input);

/// Nothing unless `packet` is the one form of a valid event.
std::optional<Input> decode_input_packet(BytesView packet);

}  // namespace zelto::wire
