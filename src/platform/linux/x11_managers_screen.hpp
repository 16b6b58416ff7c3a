#pragma once

#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// Where a compositing manager shows the whole screen, in front of all windows. GNOME and KDE also paint there what is
/// in no window: overviews, and the screens where people sign in.
struct X11ManagersScreen {
  bool has_manager = false;
  xcb_window_t window = XCB_NONE;  // with all that the manager shows, where it made one
  bool operator==(const X11ManagersScreen&) const = default;
};

class X11ManagersScreenFinder {
public:
  /// Has the connection get events whenever another one may have come.
  explicit X11ManagersScreenFinder(const X11Connection& x);

  /// No window where the manager shows the screen elsewhere.
  X11ManagersScreen find();

private:
  bool is_screen(xcb_window_t window) const;

  const X11Connection& x_;
  xcb_window_t overlay_ = XCB_NONE;
};

}  // namespace zelto::platform
