#pragma once

#include "base/clock.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// Where a compositing manager shows the whole screen, in front of all windows. GNOME and KDE also paint there what is
/// in no window: overviews, and the screens where people sign in.
struct X11ManagersScreen {
  bool has_manager = false;
  xcb_window_t window = XCB_NONE;  // with all that the manager shows, where it made one
  bool operator==(const X11ManagersScreen&) const = default;
};

/// Whether the manager made such a window, even if it is smaller than the screen.
bool has_managers_screen(const X11Connection& x);

class X11ManagersScreenFinder {
public:
  /// Has the connection get events whenever another one may have come.
  explicit X11ManagersScreenFinder(const X11Connection& x);

  /// No window where the manager shows the screen elsewhere.
  X11ManagersScreen find();

private:
  const X11Connection& x_;
  xcb_window_t overlay_ = XCB_NONE;
  xcb_window_t screen_ = XCB_NONE;
  Instant end_of_growth_ = Instant::max();  // of that window, while it is smaller than the screen
};

}  // namespace zelto::platform
