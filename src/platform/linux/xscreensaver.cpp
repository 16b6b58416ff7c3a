#include "platform/linux/xscreensaver.hpp"

#include <span>

namespace zelto::platform {

bool ask_xscreensaver(const X11Connection& x) {
  const auto tree = x.reply(xcb_query_tree_reply, xcb_query_tree(x, x.root()));
  if (!tree) return false;
  bool is_there = false;
  const xcb_atom_t version = x.atom("_SCREENSAVER_VERSION");
  for (const xcb_window_t window : std::span(xcb_query_tree_children(tree->get()), (*tree)->children_len)) {
    const auto found = x.reply(xcb_get_property_reply, xcb_get_property(x, 0, window, version, XCB_ATOM_STRING, 0, 0));
    if (!found || (*found)->type == XCB_ATOM_NONE) continue;
    xcb_client_message_event_t wish{};
    wish.response_type = XCB_CLIENT_MESSAGE;
    wish.format = 32;
    wish.window = window;
    wish.type = x.atom("SCREENSAVER");
    wish.data.data32[0] = x.atom("LOCK");
    x.check(xcb_send_event_checked(x, 0, window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&wish)));
    is_there = true;
  }
  return is_there;
}

bool is_locked_by_xscreensaver(const X11Connection& x) {
  const auto status = x.reply(xcb_get_property_reply,
                              xcb_get_property(x, 0, x.root(), x.atom("_SCREENSAVER_STATUS"), XCB_ATOM_INTEGER, 0, 1));
  return status && (*status)->format == 32 && (*status)->value_len == 1 &&
         *static_cast<const xcb_atom_t*>(xcb_get_property_value(status->get())) == x.atom("LOCK");
}

}  // namespace zelto::platform
