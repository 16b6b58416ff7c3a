#include "platform/linux/x11_devices.hpp"

#include <fmt/format.h>
#include <xcb/xtest.h>

namespace zelto::platform {
namespace {

/// A selection, since it is the server that takes those away from whoever is gone.
xcb_atom_t mark_of(const X11Connection& x, std::uint8_t release, std::uint8_t number) {
  return x.atom(fmt::format("_ZELTO_HOLDS_{}_{}", release == XCB_KEY_RELEASE ? "KEY" : "BUTTON", number));
}

}  // namespace

Result<std::vector<X11Device>> x11_devices(const X11Connection& x) {
  if (!x.has_input_devices()) return tl::unexpected(Failure::not_found());
  const auto found = x.reply(xcb_input_xi_query_device_reply, xcb_input_xi_query_device(x, XCB_INPUT_DEVICE_ALL));
  if (!found) return tl::unexpected(found.error());
  const xcb_atom_t mark = x.atom("XTEST Device");
  std::vector<X11Device> devices;
  for (auto device = xcb_input_xi_query_device_infos_iterator(found->get()); device.rem > 0;
       xcb_input_xi_device_info_next(&device)) {
    const xcb_input_xi_device_info_t& info = *device.data;
    const bool is_keyboard = info.type == XCB_INPUT_DEVICE_TYPE_SLAVE_KEYBOARD;
    if (!is_keyboard && info.type != XCB_INPUT_DEVICE_TYPE_SLAVE_POINTER) continue;
    const auto marked = x.reply(xcb_input_xi_get_property_reply,
                                xcb_input_xi_get_property(x, info.deviceid, 0, mark, XCB_ATOM_ANY, 0, 1));
    devices.push_back({info.deviceid, info.attachment, is_keyboard, marked && (*marked)->num_items > 0});
  }
  return devices;
}

std::bitset<256> bits_of(const std::uint8_t (&bytes)[32]) {
  std::bitset<256> bits;
  for (std::size_t number = 0; number < bits.size(); ++number) {
    bits[number] = (bytes[number / 8] >> (number % 8) & 1) != 0;
  }
  return bits;
}

HeldInput held_by(const X11Connection& x, xcb_input_device_id_t device) {
  HeldInput held;
  const auto state =
      x.reply(xcb_input_query_device_state_reply, xcb_input_query_device_state(x, static_cast<std::uint8_t>(device)));
  if (!state) return held;
  auto part = xcb_input_query_device_state_classes_iterator(state->get());
  for (; part.rem > 0; xcb_input_input_state_next(&part)) {
    // Both kinds begin alike.
    const auto& bits = reinterpret_cast<const xcb_input_key_state_t*>(part.data)->keys;
    if (part.data->class_id == XCB_INPUT_INPUT_CLASS_KEY) held.keys = bits_of(bits);
    if (part.data->class_id == XCB_INPUT_INPUT_CLASS_BUTTON) held.buttons = bits_of(bits);
  }
  return held;
}

void mark_press(const X11Connection& x, std::uint8_t release, std::uint8_t number) {
  xcb_set_selection_owner(x, x.root(), mark_of(x, release, number), XCB_CURRENT_TIME);
}

void release_unmarked(const X11Connection& x, std::uint8_t release, std::uint8_t number) {
  const auto owner = x.reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(x, mark_of(x, release, number)));
  if (!owner || (*owner)->owner != XCB_NONE) return;
  x.check(xcb_test_fake_input_checked(x, release, number, 0, XCB_NONE, 0, 0, 0));
}

void let_go_for_programs(const X11Connection& x) {
  if (!x.has_input_test() || x.belongs_to_wayland()) return;
  for (const X11Device& device : x11_devices(x).value_or(std::vector<X11Device>())) {
    if (!device.is_for_programs) continue;
    const HeldInput held = held_by(x, device.id);
    for (std::size_t number = 0; number < 256; ++number) {
      if (held.keys[number]) release_unmarked(x, XCB_KEY_RELEASE, static_cast<std::uint8_t>(number));
      if (held.buttons[number]) release_unmarked(x, XCB_BUTTON_RELEASE, static_cast<std::uint8_t>(number));
    }
  }
}

}  // namespace zelto::platform
