#pragma once

#include <xkbcommon/xkbcommon.h>

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/linux/x11_connection.hpp"
#include "platform/linux/xcb_xkb.hpp"

namespace zelto::platform {

/// What the keys of an X server give, and how they are called. The library for this believes what a server says of its
/// lists, and asks for the names of whatever lies behind them in memory.
struct X11Keymap {
  struct Level {
    xkb_keysym_t symbol = XKB_KEY_NoSymbol;
    std::vector<std::uint8_t> ways;  // the modifiers that lead to it, as bits of an X key state; any of them will do
  };
  struct Key {
    std::vector<std::vector<Level>> layouts;
    std::uint8_t adds = 0;  // the modifiers that are on while it is down

    xkb_keysym_t symbol(std::size_t level = 0) const;  // in the first layout
  };
  std::map<xcb_keycode_t, Key> keys;
  std::map<std::string, xcb_keycode_t, std::less<>> names;
};

Result<X11Keymap> read_x11_keymap(const X11Connection& x);

/// From the server's answers; nothing when they contradict themselves.
std::optional<X11Keymap> x11_keymap(const xcb_xkb_get_map_reply_t& map, const xcb_xkb_get_names_reply_t& names);

}  // namespace zelto::platform
