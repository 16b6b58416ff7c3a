#include "platform/linux/x11_keymap.hpp"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/scripted/virtual_server.hpp"

namespace zelto::platform {
namespace {

/// The same answer from a server that sent less of it.
template <class T>
X11Reply<T> first_part(const T& reply, std::uint32_t length) {
  const std::size_t size = 32 + std::size_t{4} * length;
  X11Reply<T> part(static_cast<T*>(std::malloc(size)));
  std::memcpy(part.get(), &reply, size);
  part->length = length;
  return part;
}

TEST(X11Keymap, BelievesNoServerThatClaimsMoreThanItSent) {
  const VirtualServer server;
  const auto x = X11Connection::open(server.display()).value();
  x->reply(xcb_xkb_use_extension_reply, xcb_xkb_use_extension(*x, 1, 0));
  const auto map = x->reply(xcb_xkb_get_map_reply, xcb_xkb_get_map(*x, XCB_XKB_ID_USE_CORE_KBD, 0x13, 0, 0, 0, 0, 0, 0,
                                                                   0, 0, 0, 0, 0, 0, 0, 0, 0, 0))
                       .value();
  const auto names = x->reply(xcb_xkb_get_names_reply, xcb_xkb_get_names(*x, XCB_XKB_ID_USE_CORE_KBD, 0x600)).value();
  EXPECT_TRUE(x11_keymap(*map, *names));
  for (std::uint32_t length = 2; length < map->length; ++length) {
    EXPECT_FALSE(x11_keymap(*first_part(*map, length), *names)) << length;
  }
  for (std::uint32_t length = 0; length < names->length; ++length) {
    EXPECT_FALSE(x11_keymap(*map, *first_part(*names, length))) << length;
  }
}

}  // namespace
}  // namespace zelto::platform
