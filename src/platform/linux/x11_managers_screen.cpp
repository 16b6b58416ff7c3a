#include "platform/linux/x11_managers_screen.hpp"

#include <xcb/composite.h>

#include <algorithm>
#include <span>

#include "platform/linux/x11_left_out_windows.hpp"

namespace zelto::platform {

X11ManagersScreenFinder::X11ManagersScreenFinder(const X11Connection& x) : x_(x) {
  const std::uint32_t events = XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER |
                               XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                               XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE;
  xcb_xfixes_select_selection_input(x_, x_.root(), selection_of_compositing_manager(x_), events);
}

X11ManagersScreen X11ManagersScreenFinder::find() {
  if (!has_compositing_manager(x_)) return {};
  if (overlay_ == XCB_NONE) {
    const auto overlay =
        x_.reply(xcb_composite_get_overlay_window_reply, xcb_composite_get_overlay_window(x_, x_.root()));
    if (!overlay) return {};
    overlay_ = (*overlay)->overlay_win;
    // Its name stays the same. Kept, the window would go on hiding the others when the manager is gone.
    xcb_composite_release_overlay_window(x_, x_.root());
  }
  // The server may have made it anew.
  const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_change_window_attributes(x_, overlay_, XCB_CW_EVENT_MASK, &events);
  const auto tree = x_.reply(xcb_query_tree_reply, xcb_query_tree(x_, overlay_));
  if (!tree) return {};
  const std::span windows(xcb_query_tree_children(tree->get()),
                          static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  const auto found =
      std::find_if(windows.rbegin(), windows.rend(), [&](xcb_window_t window) { return is_screen(window); });
  return {.has_manager = true, .window = found == windows.rend() ? xcb_window_t{XCB_NONE} : *found};
}

bool X11ManagersScreenFinder::is_screen(xcb_window_t window) const {
  const auto attributes = x_.reply(xcb_get_window_attributes_reply, xcb_get_window_attributes(x_, window));
  const auto geometry = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, window));
  const auto root = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, x_.root()));
  const auto mark = mark_of(x_, window);  // curtains lie there, too, and bear one
  return attributes && geometry && root && mark && (*attributes)->map_state == XCB_MAP_STATE_VIEWABLE &&
         (*attributes)->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT && (*geometry)->depth == (*root)->depth &&
         (*geometry)->width >= (*root)->width && (*geometry)->height >= (*root)->height && !mark->is_left_out;
}

}  // namespace zelto::platform
