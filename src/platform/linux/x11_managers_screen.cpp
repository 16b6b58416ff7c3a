#include "platform/linux/x11_managers_screen.hpp"

#include <xcb/composite.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <span>
#include <vector>

#include "platform/linux/x11_left_out_windows.hpp"

namespace zelto::platform {
namespace {

/// How long such a window may take to grow with the screen when a monitor is plugged in.
constexpr Duration time_to_grow = std::chrono::seconds(1);

xcb_window_t find_overlay(const X11Connection& x) {
  const auto overlay = x.reply(xcb_composite_get_overlay_window_reply, xcb_composite_get_overlay_window(x, x.root()));
  if (!overlay) return XCB_NONE;
  // Its name stays the same. Kept, the window would go on hiding the others when the manager is gone.
  xcb_composite_release_overlay_window(x, x.root());
  return (*overlay)->overlay_win;
}

/// Those that the manager shows there, from the front.
std::vector<xcb_window_t> windows_on(const X11Connection& x, xcb_window_t overlay) {
  const auto tree = x.reply(xcb_query_tree_reply, xcb_query_tree(x, overlay));
  if (!tree) return {};
  const std::span all(xcb_query_tree_children(tree->get()),
                      static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  std::vector<xcb_window_t> windows;
  std::copy_if(all.rbegin(), all.rend(), std::back_inserter(windows), [&](xcb_window_t window) {
    const auto attributes = x.reply(xcb_get_window_attributes_reply, xcb_get_window_attributes(x, window));
    const auto mark = mark_of(x, window);  // curtains lie there, too, and bear one
    return attributes && (*attributes)->map_state == XCB_MAP_STATE_VIEWABLE &&
           (*attributes)->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT && mark && !mark->is_left_out;
  });
  return windows;
}

bool fits_screen(const X11Connection& x, xcb_window_t window) {
  const auto geometry = x.reply(xcb_get_geometry_reply, xcb_get_geometry(x, window));
  const auto root = x.reply(xcb_get_geometry_reply, xcb_get_geometry(x, x.root()));
  return geometry && root && (*geometry)->depth == (*root)->depth && (*geometry)->width >= (*root)->width &&
         (*geometry)->height >= (*root)->height;
}

}  // namespace

bool has_managers_screen(const X11Connection& x) {
  return has_compositing_manager(x) && !windows_on(x, find_overlay(x)).empty();
}

X11ManagersScreenFinder::X11ManagersScreenFinder(const X11Connection& x) : x_(x) {
  const std::uint32_t events = XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER |
                               XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                               XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE;
  xcb_xfixes_select_selection_input(x_, x_.root(), selection_of_compositing_manager(x_), events);
}

X11ManagersScreen X11ManagersScreenFinder::find() {
  if (!has_compositing_manager(x_)) return {};
  if (overlay_ == XCB_NONE) overlay_ = find_overlay(x_);
  if (overlay_ == XCB_NONE) return {};
  // The server may have made it anew.
  const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_change_window_attributes(x_, overlay_, XCB_CW_EVENT_MASK, &events);
  const std::vector<xcb_window_t> windows = windows_on(x_, overlay_);
  const auto found = std::ranges::find_if(windows, [&](xcb_window_t window) { return fits_screen(x_, window); });
  const Instant now = SteadyClock::now();
  if (found != windows.end()) {
    screen_ = *found;
    end_of_growth_ = Instant::max();
  } else {
    end_of_growth_ = std::min(end_of_growth_, now + time_to_grow);
    if (now > end_of_growth_ || std::ranges::find(windows, screen_) == windows.end()) screen_ = XCB_NONE;
  }
  return {.has_manager = true, .window = screen_};
}

}  // namespace zelto::platform
