#pragma once

#include <xcb/shape.h>
#include <xcb/xfixes.h>

#include <map>
#include <optional>
#include <string_view>

#include "base/clock.hpp"
#include "platform/displays.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {

// Windows that people in front of the screen see, and that its pictures leave out, whichever process shows them and
// whichever takes the picture.

/// Makes such a window, without a frame and yet to be shown. Clicks go through it. Where it also has been a moment ago
/// has to be in its clip.
Result<xcb_window_t> make_left_out_window(const X11Connection& x, const Rectangle& area, std::string_view title);

/// What each of these windows bears. It has to be there when the window is shown.
struct X11LeftOutMark {
  bool is_left_out = true;
  xcb_window_t bare_screen = XCB_NONE;  // to take pictures of instead: the whole screen without the window
};
void set_mark(const X11Connection& x, xcb_window_t window, const X11LeftOutMark& mark);

/// Nothing when the window is gone.
std::optional<X11LeftOutMark> mark_of(const X11Connection& x, xcb_window_t window);

/// Some sign-in screens raise each new window and give it the keyboard, unless it seems to be a short message.
void keep_keyboard_away(const X11Connection& x, xcb_window_t window);

/// Whoever has this selection puts the screen together from its windows, with their shadows and transparency.
xcb_atom_t selection_of_compositing_manager(const X11Connection& x);
bool has_compositing_manager(const X11Connection& x);

/// Knows whether such a window is on the screen, from the events of the root's children.
class X11LeftOutWindows {
public:
  explicit X11LeftOutWindows(const X11Connection& x);

  /// Looks at the windows that are there, and asks for events.
  Result<void> prepare();
  void on_event(const xcb_generic_event_t& event);

  /// The window with the whole screen to take pictures of: the root, or one without some of them.
  xcb_window_t screen() const;

  /// True while it shows what no picture may.
  bool are_shown(Instant now) const { return are_in_screen() || now < end_of_traces_; }
  bool include(xcb_window_t window) const { return shown_.contains(window); }

  /// True unless one of them covers the screen.
  bool are_marks() const;

  /// The part of the screen where they are, or were a moment ago and may still be seen.
  xcb_xfixes_region_t place(Instant now);

  /// Grows whenever one comes or goes.
  std::uint64_t version() const { return version_; }
  const X11Connection& connection() const { return x_; }

private:
  bool are_in_screen() const;
  bool is_visible(xcb_window_t window) const;
  bool is_last_one_new() const;
  void on_map(const xcb_map_notify_event_t& event);
  void forget(xcb_window_t window);
  void expect_traces();
  void show(xcb_window_t window, xcb_window_t bare_screen);
  void add_place_of(xcb_window_t window, xcb_shape_kind_t kind);

  const X11Connection& x_;
  std::map<xcb_window_t, xcb_window_t> shown_;  // with the screen without it, if somebody has that
  std::uint64_t version_ = 0;
  Instant end_of_traces_{};
  xcb_xfixes_region_t place_ = XCB_NONE;  // the next two together
  xcb_xfixes_region_t recent_place_ = XCB_NONE;
  xcb_xfixes_region_t old_place_ = XCB_NONE;
  Instant begin_of_recent_place_{};
};

}  // namespace zelto::platform
