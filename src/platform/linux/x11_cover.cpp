#include "platform/linux/x11_cover.hpp"

#include <cairo/cairo-xcb.h>
#include <xcb/composite.h>
#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <iterator>
#include <set>
#include <span>
#include <thread>
#include <utility>
#include <vector>

#include "platform/linux/x11_displays.hpp"
#include "platform/linux/x11_event_thread.hpp"
#include "platform/linux/x11_left_out_windows.hpp"
#include "platform/linux/x11_managers_screen.hpp"

namespace zelto::platform {
namespace {

/// For a window without a window manager that fills a display, the compositing managers of GNOME and Cinnamon make a
/// hole in all that they show, and so in the curtain, and XFCE's takes it away, unless the window asks for none.
constexpr const char* wish_for_hole = "_NET_WM_BYPASS_COMPOSITOR";

struct Release {
  void operator()(cairo_t* context) const { cairo_destroy(context); }
  void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
};

xcb_visualtype_t* visual_of_root(const X11Connection& x) {
  for (auto depth = xcb_screen_allowed_depths_iterator(&x.screen()); depth.rem > 0; xcb_depth_next(&depth)) {
    for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem > 0; xcb_visualtype_next(&visual)) {
      if (visual.data->visual_id == x.screen().root_visual) return visual.data;
    }
  }
  return nullptr;
}

void set_grey(cairo_t* context, int brightness) {
  const double part = brightness / 255.0;
  cairo_set_source_rgb(context, part, part, part);
}

/// In the middle of one display, smaller where it would not fit. Displays may show the same part of the screen.
void write_notice(cairo_t* context, const DisplayOutput& display, const std::string& text) {
  constexpr double height = 34;
  const double width_of_display = display.right - display.left;
  set_grey(context, 20);
  cairo_rectangle(context, display.left, display.top, width_of_display, display.bottom - display.top);
  cairo_fill(context);
  set_grey(context, 240);
  cairo_select_font_face(context, "sans-serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
  cairo_set_font_size(context, 1000);
  cairo_font_extents_t font;
  cairo_font_extents(context, &font);
  cairo_text_extents_t extents;
  cairo_text_extents(context, text.c_str(), &extents);
  if (extents.width <= 0 || font.height <= 0) return;
  const double scale = std::min(height / font.height, 0.9 * width_of_display / extents.width);
  cairo_set_font_size(context, 1000 * scale);
  cairo_move_to(context, (display.left + display.right - extents.width * scale) / 2,
                (display.top + display.bottom + (font.ascent - font.descent) * scale) / 2);
  cairo_show_text(context, text.c_str());
}

class Cover : public Protection {
public:
  static Result<std::unique_ptr<Protection>> begin(std::shared_ptr<X11Connection> x, std::string text) {
    std::unique_ptr<Cover> cover(new Cover(std::move(x), std::move(text)));
    if (const auto shown = cover->show(); !shown) return tl::unexpected(shown.error());
    cover->thread_ = std::make_unique<X11EventThread>(cover->x_, "zelto-cover", cover->handlers());
    return cover;
  }

  bool is_on() const override { return thread_->runs(); }

private:
  struct Windows {
    xcb_window_t cover = XCB_NONE;    // in front of all others
    xcb_window_t curtain = XCB_NONE;  // in front of what a compositing manager paints, also one that is yet to come
  };

  Cover(std::shared_ptr<X11Connection> x, std::string text) : x_(std::move(x)), text_(std::move(text)), finder_(*x_) {}

  Result<void> show() {
    const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(*x_, x_->root(), XCB_CW_EVENT_MASK, &events);
    for (const xcb_window_t window : windows_without_manager()) take_in(window);
    return fit_screen(finder_.find());
  }

  /// Others lie behind the cover.
  std::vector<xcb_window_t> windows_without_manager() const {
    const auto tree = x_->reply(xcb_query_tree_reply, xcb_query_tree(*x_, x_->root()));
    if (!tree) return {};
    const std::span all(xcb_query_tree_children(tree->get()),
                        static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
    std::vector<xcb_window_t> windows;
    std::ranges::copy_if(all, std::back_inserter(windows), [&](xcb_window_t window) {
      const auto attributes = x_->reply(xcb_get_window_attributes_reply, xcb_get_window_attributes(*x_, window));
      return attributes && (*attributes)->override_redirect != 0;
    });
    return windows;
  }

  void take_in(xcb_window_t window) {
    const std::uint32_t none = 2;
    xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, window, x_->atom(wish_for_hole), XCB_ATOM_CARDINAL, 32, 1, &none);
    const auto name =
        x_->reply(xcb_get_property_reply, xcb_get_property(*x_, 0, window, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING, 0, 4));
    if (!name) return;
    const std::string_view beginning(static_cast<const char*>(xcb_get_property_value(name->get())),
                                     static_cast<std::size_t>(xcb_get_property_value_length(name->get())));
    if (beginning == "cs-backup-locker") set_second_lock_screen(window);
  }

  void set_second_lock_screen(xcb_window_t window) {
    second_lock_screen_ = window;
    is_outdated_ = true;
  }

  /// Hides the screen as it is now, with the notice on each display, and then takes away what hid it before.
  Result<void> fit_screen(const X11ManagersScreen& managers_screen) {
    const auto root = x_->reply(xcb_get_geometry_reply, xcb_get_geometry(*x_, x_->root()));
    if (!root) return tl::unexpected(root.error());
    const std::uint16_t width = (*root)->width, height = (*root)->height;
    const auto cover = make_left_out_window(*x_, {0, 0, width, height}, "Zelto Remote privacy screen");
    if (!cover) return tl::unexpected(cover.error());
    const Windows old = std::exchange(windows_, {.cover = *cover});
    const xcb_window_t old_screen = std::exchange(managers_screen_, managers_screen).window;
    const xcb_pixmap_t picture = xcb_generate_id(*x_);
    xcb_create_pixmap(*x_, x_->screen().root_depth, picture, x_->root(), width, height);
    paint(picture, width, height);
    xcb_change_window_attributes(*x_, *cover, XCB_CW_BACK_PIXMAP, &picture);
    // Whoever takes pictures must hear of the cover before the curtain can be in one.
    if (managers_screen.window != XCB_NONE) {
      xcb_composite_redirect_window(*x_, managers_screen.window, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
      const bool shows_all = second_lock_screen_ == XCB_NONE && let_through_.empty();
      if (shows_all) set_mark(*x_, *cover, {.bare_screen = managers_screen.window});
      // The manager would show the cover there otherwise. When it is gone people still see it.
      const std::uint32_t transparent = 0;
      xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, *cover, x_->atom("_NET_WM_WINDOW_OPACITY"), XCB_ATOM_CARDINAL, 32,
                          1, &transparent);
    }
    take_in(*cover);
    const auto shown = x_->check(xcb_map_window_checked(*x_, *cover));
    draw_curtain(picture);
    xcb_free_pixmap(*x_, picture);
    take_away(old, old_screen);
    return shown;
  }

  void draw_curtain(xcb_pixmap_t picture) {
    overlay_ = hold_overlay();
    if (overlay_ == XCB_NONE) return;
    if (!is_visible(overlay_)) find_windows_let_through();
    xcb_shape_select_input(*x_, overlay_, 1);
    show_whole_overlay();
    windows_.curtain = xcb_generate_id(*x_);
    // Also hides what a new monitor shows at once. The picture repeats there.
    constexpr std::uint16_t longest = 32767;
    xcb_create_window(*x_, XCB_COPY_FROM_PARENT, windows_.curtain, overlay_, 0, 0, longest, longest, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXMAP, &picture);
    xcb_shape_rectangles(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, windows_.curtain, 0, 0,
                         0, nullptr);
    set_mark(*x_, windows_.curtain, {});
    xcb_map_window(*x_, windows_.curtain);
  }

  /// Lies in front of all windows. Held by the manager alone, it would go before anything else hides the screen.
  xcb_window_t hold_overlay() const {
    xcb_grab_server(*x_);  // programs hold still meanwhile
    const auto answer =
        x_->reply(xcb_composite_get_overlay_window_reply, xcb_composite_get_overlay_window(*x_, x_->root()));
    const xcb_window_t overlay = answer ? (*answer)->overlay_win : xcb_window_t{XCB_NONE};
    if (answer && !has_compositing_manager(*x_)) {
      // It may be new, and takes clicks then.
      xcb_shape_rectangles(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, overlay, 0, 0, 0,
                           nullptr);
      keep_keyboard_away(*x_, overlay);
    }
    xcb_ungrab_server(*x_);
    return overlay;
  }

  bool is_visible(xcb_window_t window) const {
    const auto attributes = x_->reply(xcb_get_window_attributes_reply, xcb_get_window_attributes(*x_, window));
    return attributes && (*attributes)->map_state == XCB_MAP_STATE_VIEWABLE;
  }

  void find_windows_let_through() {
    const auto displays = monitors_of(*x_).value_or(std::vector<DisplayOutput>());
    const auto fills_display = [&](xcb_window_t window) {
      const auto geometry = x_->reply(xcb_get_geometry_reply, xcb_get_geometry(*x_, window));
      return geometry && std::ranges::any_of(displays, [&](const DisplayOutput& display) {
               return (*geometry)->x <= display.left && (*geometry)->x + (*geometry)->width >= display.right &&
                      (*geometry)->y <= display.top && (*geometry)->y + (*geometry)->height >= display.bottom;
             });
    };
    for (const xcb_window_t window : windows_without_manager()) {
      const auto mark = mark_of(*x_, window);
      if (mark && !mark->is_left_out && is_visible(window) && fills_display(window)) let_through_.insert(window);
    }
    is_outdated_ = true;
  }

  /// Or people would see what was there before the screen was locked.
  void leave_overlay_hidden() const {
    xcb_grab_server(*x_);  // the manager shows it again as soon as they are gone
    const bool is_due = std::ranges::any_of(let_through_, [&](xcb_window_t window) { return is_visible(window); });
    if (is_due) xcb_unmap_window(*x_, overlay_);
    xcb_ungrab_server(*x_);
  }

  void show_whole_overlay() const {
    xcb_shape_mask(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, overlay_, 0, 0, XCB_NONE);
    xcb_map_window(*x_, overlay_);
  }

  /// In the order that keeps them out of pictures to the last.
  void take_away(const Windows& windows, xcb_window_t managers_screen) const {
    if (windows.curtain != XCB_NONE) {
      xcb_destroy_window(*x_, windows.curtain);
      xcb_composite_release_overlay_window(*x_, x_->root());
    }
    if (managers_screen != XCB_NONE) {
      xcb_composite_unredirect_window(*x_, managers_screen, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    }
    if (windows.cover != XCB_NONE) xcb_destroy_window(*x_, windows.cover);
    x_->check(xcb_no_operation_checked(*x_));
  }

  void paint(xcb_pixmap_t picture, int width, int height) const {
    const std::unique_ptr<cairo_surface_t, Release> surface(
        cairo_xcb_surface_create(*x_, picture, visual_of_root(*x_), width, height));
    {
      const std::unique_ptr<cairo_t, Release> context(cairo_create(surface.get()));
      set_grey(context.get(), 20);
      cairo_paint(context.get());
      auto displays = monitors_of(*x_).value_or(std::vector<DisplayOutput>());
      if (displays.empty()) displays.push_back({.right = width, .bottom = height});
      for (const DisplayOutput& display : displays) write_notice(context.get(), display, text_);
    }
    cairo_surface_finish(surface.get());
    // The library keeps a note of the connection, which is about to go.
    cairo_device_finish(cairo_surface_get_device(surface.get()));
  }

  X11EventThread::Handlers handlers() {
    return {.on_event = [this](const auto& event) { look_at(event); },
            .on_pause = [this] { stay_on_top(); },
            .on_stop = [this] { end(); }};
  }

  void end() const {
    leave_overlay_hidden();
    take_away(windows_, managers_screen_.window);
    const xcb_atom_t wish = x_->atom(wish_for_hole);
    for (const xcb_window_t window : windows_without_manager()) xcb_delete_property(*x_, window, wish);
    x_->check(xcb_no_operation_checked(*x_));
  }

  void look_at(const xcb_generic_event_t& event) {
    const std::uint8_t type = event.response_type & 0x7f;
    if (type == XCB_CREATE_NOTIFY) {
      const auto& made = reinterpret_cast<const xcb_create_notify_event_t&>(event);
      if (made.override_redirect != 0) take_in(made.window);
    } else if (type == XCB_MAP_NOTIFY) {
      const auto& shown = reinterpret_cast<const xcb_map_notify_event_t&>(event);
      if (shown.override_redirect != 0) take_in(shown.window);
    } else if (type == XCB_UNMAP_NOTIFY) {
      const auto& hidden = reinterpret_cast<const xcb_unmap_notify_event_t&>(event);
      if (hidden.window == second_lock_screen_) set_second_lock_screen(XCB_NONE);
      if (let_through_.erase(hidden.window) > 0) is_outdated_ = true;
      if (hidden.window == overlay_) {
        show_whole_overlay();
        find_windows_let_through();
      }
    } else if (type == x_->shape_event()) {
      const auto& changed = reinterpret_cast<const xcb_shape_notify_event_t&>(event);
      if (changed.shape_kind == XCB_SHAPE_SK_BOUNDING && changed.shaped != 0) show_whole_overlay();
    } else if (type == XCB_CONFIGURE_NOTIFY) {
      const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
      if (change.event == x_->root() && change.window == x_->root()) is_outdated_ = true;
    }
  }

  /// Menus and windows that come to the front would be seen. Another program that always wants to be in front must not
  /// make both of them busy, so there is a pause in between.
  void stay_on_top() {
    xcb_flush(*x_);
    std::this_thread::sleep_until(last_raise_ + std::chrono::milliseconds(5));
    const std::uint32_t above = XCB_STACK_MODE_ABOVE;
    if (windows_.curtain != XCB_NONE) {
      xcb_configure_window(*x_, windows_.curtain, XCB_CONFIG_WINDOW_STACK_MODE, &above);
    }
    // In front of a transparent cover others may stay: screen savers want to be there, too.
    if (managers_screen_.window == XCB_NONE) {
      xcb_configure_window(*x_, windows_.cover, XCB_CONFIG_WINDOW_STACK_MODE, &above);
    }
    // This takes longer.
    const X11ManagersScreen managers_screen = finder_.find();
    if (!managers_screen.has_manager) let_through_.clear();
    const bool is_other_screen = managers_screen != managers_screen_;
    if (std::exchange(is_outdated_, false) || is_other_screen) (void)fit_screen(managers_screen);
    x_->check(xcb_no_operation_checked(*x_));
    last_raise_ = SteadyClock::now();
  }

  const std::shared_ptr<X11Connection> x_;
  const std::string text_;
  X11ManagersScreenFinder finder_;
  X11ManagersScreen managers_screen_;
  xcb_window_t overlay_ = XCB_NONE;
  /// Cinnamon locks the screen with two windows, and its compositing manager may paint the wrong one in front. Pictures
  /// are put together from windows meanwhile.
  xcb_window_t second_lock_screen_ = XCB_NONE;
  /// XFCE's compositing manager hides all that it shows while a lock screen fills a display, and doesn't paint it.
  std::set<xcb_window_t> let_through_;
  Windows windows_;
  bool is_outdated_ = false;
  Instant last_raise_{};
  std::unique_ptr<X11EventThread> thread_;
};

}  // namespace

Result<std::unique_ptr<Protection>> cover_x11_screen(const std::string& display, std::string text) {
  auto x = X11Connection::open(display);
  if (!x) return tl::unexpected(x.error());
  return Cover::begin(std::move(*x), std::move(text));
}

}  // namespace zelto::platform
