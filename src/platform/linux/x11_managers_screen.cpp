#include "platform/linux/x11_managers_screen.hpp"

#include <xcb/composite.h>
#include <xcb/shape.h>

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "platform/linux/x11_displays.hpp"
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
  xcb_shape_select_input(x_, overlay_, 1);
  const auto tree = x_.reply(xcb_query_tree_reply, xcb_query_tree(x_, overlay_));
  if (!tree) return {};
  const std::span windows(xcb_query_tree_children(tree->get()),
                          static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  const auto found =
      std::find_if(windows.rbegin(), windows.rend(), [&](xcb_window_t window) { return is_screen(window); });
  if (found == windows.rend()) return {.overlay = overlay_};
  // It may close the hole and open it again while it and the cover both want to be in front.
  lets_through_ = (lets_through_ || has_hole()) && is_display_filled();
  return {.overlay = overlay_, .window = lets_through_ ? xcb_window_t{XCB_NONE} : *found};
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

bool X11ManagersScreenFinder::has_hole() const {
  const auto root = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, x_.root()));
  const xcb_xfixes_region_t shape = xcb_generate_id(x_);
  xcb_xfixes_create_region_from_window(x_, shape, overlay_, XCB_SHAPE_SK_BOUNDING);
  const auto parts = x_.reply(xcb_xfixes_fetch_region_reply, xcb_xfixes_fetch_region(x_, shape));
  xcb_xfixes_destroy_region(x_, shape);
  if (!root || !parts) return false;
  const bool is_whole = xcb_xfixes_fetch_region_rectangles_length(parts->get()) == 1 &&
                        (*parts)->extents.width == (*root)->width && (*parts)->extents.height == (*root)->height;
  return !is_whole;
}

/// By a window that no window manager looks after. Others lie behind the cover, and are never let through.
bool X11ManagersScreenFinder::is_display_filled() const {
  const auto displays = monitors_of(x_);
  const auto tree = x_.reply(xcb_query_tree_reply, xcb_query_tree(x_, x_.root()));
  if (!displays || !tree) return false;
  const std::span windows(xcb_query_tree_children(tree->get()),
                          static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  // All questions leave before the first answer is read.
  std::vector<std::pair<xcb_get_window_attributes_cookie_t, xcb_get_geometry_cookie_t>> questions;
  for (const xcb_window_t window : windows) {
    questions.emplace_back(xcb_get_window_attributes(x_, window), xcb_get_geometry(x_, window));
  }
  bool found = false;
  for (std::size_t i = 0; i < windows.size(); ++i) {
    const auto attributes = x_.reply(xcb_get_window_attributes_reply, questions[i].first);
    const auto geometry = x_.reply(xcb_get_geometry_reply, questions[i].second);
    if (found || !attributes || !geometry || (*attributes)->override_redirect == 0 ||
        (*attributes)->map_state != XCB_MAP_STATE_VIEWABLE || (*attributes)->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT) {
      continue;
    }
    const xcb_get_geometry_reply_t& area = **geometry;
    const bool fills_display = std::ranges::any_of(*displays, [&](const DisplayOutput& display) {
      return area.x <= display.left && area.y <= display.top && area.x + area.width >= display.right &&
             area.y + area.height >= display.bottom;
    });
    found = fills_display && !mark_of(x_, windows[i]).value_or(X11LeftOutMark()).is_left_out;
  }
  return found;
}

}  // namespace zelto::platform
