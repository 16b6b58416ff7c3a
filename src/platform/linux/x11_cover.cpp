#include "platform/linux/x11_cover.hpp"

#include <cairo/cairo-xcb.h>
#include <xcb/composite.h>
#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <utility>

#include "platform/linux/x11_displays.hpp"
#include "platform/linux/x11_event_thread.hpp"
#include "platform/linux/x11_left_out_windows.hpp"
#include "platform/linux/x11_managers_screen.hpp"

namespace zelto::platform {
namespace {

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
    return fit_screen(finder_.find());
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
      set_mark(*x_, *cover, {.bare_screen = managers_screen.window});
      // The manager would show the cover there otherwise. When it is gone people still see it.
      const std::uint32_t transparent = 0;
      xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, *cover, x_->atom("_NET_WM_WINDOW_OPACITY"), XCB_ATOM_CARDINAL, 32,
                          1, &transparent);
    }
    const auto shown = x_->check(xcb_map_window_checked(*x_, *cover));
    draw_curtain(picture, width, height);
    xcb_free_pixmap(*x_, picture);
    take_away(old, old_screen);
    return shown;
  }

  void draw_curtain(xcb_pixmap_t picture, std::uint16_t width, std::uint16_t height) {
    const xcb_window_t overlay = hold_overlay();
    if (overlay == XCB_NONE) return;
    windows_.curtain = xcb_generate_id(*x_);
    xcb_create_window(*x_, XCB_COPY_FROM_PARENT, windows_.curtain, overlay, 0, 0, width, height, 0,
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
      // It is new and takes clicks, or as the last manager left it, perhaps without a part to be seen.
      xcb_shape_mask(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, overlay, 0, 0, XCB_NONE);
      xcb_shape_rectangles(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, overlay, 0, 0, 0,
                           nullptr);
      keep_keyboard_away(*x_, overlay);
    }
    xcb_ungrab_server(*x_);
    return overlay;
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
            .on_stop = [this] { take_away(windows_, managers_screen_.window); }};
  }

  void look_at(const xcb_generic_event_t& event) {
    const std::uint8_t type = event.response_type & 0x7f;
    if (type != XCB_CONFIGURE_NOTIFY) return;
    const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
    if (change.event == x_->root() && change.window == x_->root()) has_new_size_ = true;
  }

  /// Menus and windows that come to the front would be seen. Another program that always wants to be in front must not
  /// make both of them busy, so there is a pause in between.
  void stay_on_top() {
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
    const bool is_other_screen = managers_screen != managers_screen_;
    if (std::exchange(has_new_size_, false) || is_other_screen) (void)fit_screen(managers_screen);
    x_->check(xcb_no_operation_checked(*x_));
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }

  const std::shared_ptr<X11Connection> x_;
  const std::string text_;
  X11ManagersScreenFinder finder_;
  X11ManagersScreen managers_screen_;
  Windows windows_;
  bool has_new_size_ = false;
  std::unique_ptr<X11EventThread> thread_;
};

}  // namespace

Result<std::unique_ptr<Protection>> cover_x11_screen(const std::string& display, std::string text) {
  auto x = X11Connection::open(display);
  if (!x) return tl::unexpected(x.error());
  return Cover::begin(std::move(*x), std::move(text));
}

}  // namespace zelto::platform
