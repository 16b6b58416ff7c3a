#pragma once

#include <xcb/render.h>

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "platform/displays.hpp"
#include "platform/linux/x11_left_out_windows.hpp"

namespace zelto::platform {

/// Puts a rectangle of the screen together from its windows, without those that pictures leave out. Compositing
/// managers also show what is in no window, such as frames and panels. There it does so only where those windows are.
/// Some even lock the screen without a window: what marks hide there stays as it was seen last.
class X11Composition {
public:
  /// The last picture of the rectangle lies in shared memory, if there is one.
  static Result<std::unique_ptr<X11Composition>> open(X11LeftOutWindows& left_out, const Rectangle& area,
                                                      std::uint32_t last_picture);
  ~X11Composition();
  X11Composition(const X11Composition&) = delete;
  X11Composition& operator=(const X11Composition&) = delete;

  /// Takes events of the root's children and of damage.
  void on_event(const xcb_generic_event_t& event);
  bool has_news() const { return has_new_layout_ || has_damage_ || is_outdated_; }

  /// True when a compositing manager has begun or ended since this was opened, and another one is to take its place.
  bool is_outdated() const { return is_outdated_; }

  /// Whether the picture has parts of the screen as it is, whose changes count, too.
  bool uses_screen() const { return screen_copier_ != XCB_NONE; }

  /// The parts of the screen that changed since the last time.
  Result<std::vector<Rectangle>> take_changes();

  /// Draws rows of the rectangle anew, from `top` up to, but without, `end`.
  void draw(std::uint32_t top, std::uint32_t end);

  /// Where the rectangle is drawn.
  xcb_pixmap_t picture() const { return canvas_; }

private:
  struct Layer {
    Rectangle area;  // on the screen, with its border
    Rectangle seen;  // the part of it that people see
    std::int32_t border = 0;
    std::uint8_t operation = XCB_RENDER_PICT_OP_SRC;
    bool is_shaped = false;
    bool is_current = false;  // false when the server may have given the window a new pixmap
    xcb_render_picture_t contents = XCB_NONE;
    std::uint32_t damage = XCB_NONE;
    std::vector<Rectangle> damaged;  // on the screen
  };
  using Layers = std::map<xcb_window_t, Layer>;

  X11Composition(X11LeftOutWindows& left_out, const Rectangle& area)
      : x_(left_out.connection()), left_out_(left_out), area_(area) {}
  Result<void> prepare();
  Result<void> show_background();
  Result<void> use_screen();
  void keep(std::uint32_t last_picture);
  Result<std::vector<Rectangle>> read_windows();
  Rectangle seen_part(xcb_window_t window, const Layer& layer) const;
  void give_up(Layer& layer) const;
  void copy_screen(const Rectangle& part);
  void draw(xcb_window_t window, const Layer& layer, const Rectangle& part) const;

  const X11Connection& x_;
  X11LeftOutWindows& left_out_;
  const Rectangle area_;
  std::map<xcb_visualid_t, xcb_render_pictformat_t> formats_;
  xcb_pixmap_t canvas_ = XCB_NONE;
  xcb_render_picture_t canvas_picture_ = XCB_NONE;
  xcb_window_t background_ = XCB_NONE;         // where no compositing manager runs
  xcb_render_picture_t wallpaper_ = XCB_NONE;  // where one does, and so the next three
  xcb_gcontext_t screen_copier_ = XCB_NONE;
  xcb_xfixes_region_t screen_part_ = XCB_NONE;  // of the canvas
  xcb_xfixes_region_t composed_part_ = XCB_NONE;
  bool keeps_what_was_seen_ = false;  // in that part
  bool has_new_layout_ = true;
  bool has_damage_ = false;
  bool is_outdated_ = false;
  Layers layers_;
  std::vector<xcb_window_t> stack_;  // from the bottom
};

}  // namespace zelto::platform
