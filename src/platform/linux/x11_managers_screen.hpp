#pragma once

#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

/// Where a compositing manager shows the whole screen, in front of all windows. GNOME and KDE also paint there what is
/// in no window: overviews, and the screens where people sign in.
struct X11ManagersScreen {
  xcb_window_t overlay = XCB_NONE;
  xcb_window_t window = XCB_NONE;  // on the overlay, with all that it shows, where the manager made one
  bool operator==(const X11ManagersScreen&) const = default;
};

class X11ManagersScreenFinder {
public:
  /// Has the connection get events whenever another one may have come.
  explicit X11ManagersScreenFinder(const X11Connection& x);

  /// Neither where no manager runs, or one that shows the screen elsewhere. No window while it lacks a part.
  X11ManagersScreen find();

private:
  bool is_screen(xcb_window_t window) const;
  bool has_hole() const;
  bool is_display_filled() const;

  const X11Connection& x_;
  xcb_window_t overlay_ = XCB_NONE;
  bool lets_through_ = false;  // a window that fills a display, such as a screen saver's
};

}  // namespace zelto::platform
