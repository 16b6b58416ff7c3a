#pragma once

#include <xcb/xinput.h>

#include <bitset>
#include <cstdint>
#include <vector>

#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// A keyboard or mouse of an X server.
struct X11Device {
  xcb_input_device_id_t id;
  xcb_input_device_id_t master;  // what programs see in its place
  bool is_keyboard;
  bool is_for_programs;  // to type and point with; people have the others
};

Result<std::vector<X11Device>> x11_devices(const X11Connection& x);

/// One bit for each key or button, as servers tell them.
std::bitset<256> bits_of(const std::uint8_t (&bytes)[32]);

/// What is down, by the numbers of keys and buttons.
struct HeldInput {
  std::bitset<256> keys;
  std::bitset<256> buttons;
};

HeldInput held_by(const X11Connection& x, xcb_input_device_id_t device);

/// Marks what is about to be pressed, by the event that lets go of it, as long as this connection lives.
void mark_press(const X11Connection& x, std::uint8_t release, std::uint8_t number);

/// Releases what a program pressed, unless it is marked.
void release_unmarked(const X11Connection& x, std::uint8_t release, std::uint8_t number);

/// Releases whatever programs hold down unmarked, also those that have ended.
void let_go_for_programs(const X11Connection& x);

}  // namespace zelto::platform
