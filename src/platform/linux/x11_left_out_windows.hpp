#pragma once

#include <xcb/xfixes.h>

#include <optional>
#include <set>
#include <string_view>

#include "base/clock.hpp"
#include "platform/displays.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

// Windows that people in front of the screen see, and that its pictures leave out, whichever process shows them and
// whichever takes the picture.

/// Makes such a window, without a frame and yet to be shown. Clicks go through it.
Result<xcb_window_t> make_left_out_window(const X11Connection& x, const Rectangle& area, std::string_view title);

/// Whether a program puts the screen together from its windows, with their shadows and transparency.
bool has_compositing_manager(const X11Connection& x);

/// Knows whether such a window is on the screen, from the events of the root's children.
class X11LeftOutWindows {
public:
  explicit X11LeftOutWindows(const X11Connection& x);

  /// Looks at the windows that are there, and asks for events.
  Result<void> prepare();
  void on_event(const xcb_generic_event_t& event);

  /// True while the screen shows what no picture may.
  bool are_shown(Instant now) const { return !shown_.empty() || now < end_of_traces_; }
  bool include(xcb_window_t window) const { return shown_.contains(window); }

  /// The part of the screen where they are, or were a moment ago and may still be seen.
  xcb_xfixes_region_t place(Instant now);

  /// Grows whenever one comes or goes.
  std::uint64_t version() const { return version_; }
  const X11Connection& connection() const { return x_; }

private:
  /// Nothing when the window is gone.
  std::optional<bool> is_left_out(xcb_window_t window) const;
  void on_map(const xcb_map_notify_event_t& event);
  void forget(xcb_window_t window);
  void expect_traces();
  void add_place_of(xcb_window_t window);

  const X11Connection& x_;
  const xcb_atom_t mark_;
  std::set<xcb_window_t> shown_;
  std::uint64_t version_ = 0;
  Instant end_of_traces_{};
  xcb_xfixes_region_t place_ = XCB_NONE;  // the next two together
  xcb_xfixes_region_t recent_place_ = XCB_NONE;
  xcb_xfixes_region_t old_place_ = XCB_NONE;
  Instant begin_of_recent_place_{};
};

}  // namespace zelto::platform
