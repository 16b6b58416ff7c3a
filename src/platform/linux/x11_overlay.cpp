#include "platform/linux/x11_overlay.hpp"

#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "platform/linux/painted_marks.hpp"
#include "platform/linux/x11_left_out_windows.hpp"

namespace zelto::platform {
namespace {

class X11Overlay : public Overlay {
public:
  X11Overlay(std::shared_ptr<X11Desktops> desktops, std::string desktop, std::shared_ptr<X11Connection> x,
             const Rectangle& area)
      : desktops_(std::move(desktops)), desktop_(std::move(desktop)), x_(std::move(x)), area_(area) {}

  /// The highlights lie below all other marks.
  Result<void> open(std::string_view title) {
    for (Layer& layer : layers_) {
      const auto window = make_left_out_window(*x_, area_, title);
      if (!window) return tl::unexpected(window.error());
      layer.window = *window;
      // It keeps what is drawn on it.
      const std::uint32_t none = XCB_BACK_PIXMAP_NONE;
      xcb_change_window_attributes(*x_, layer.window, XCB_CW_BACK_PIXMAP, &none);
      set_shape(layer);  // or the first mark would seem to come after one that filled the window
    }
    return {};
  }

  Result<void> draw(const std::vector<Mark>& marks) override {
    is_composited_ = has_compositing_manager(*x_);
    for (Layer& layer : layers_) {
      PaintedLayer kind = PaintedLayer::marks;
      if (layer.holds_highlights) kind = is_composited_ ? PaintedLayer::highlights : PaintedLayer::striped_highlights;
      std::vector<PaintedPart> parts = paint_marks(marks, kind, area_.width, area_.height);
      if (std::exchange(layer.parts, std::move(parts)) == layer.parts) continue;
      set_shape(layer);
      if (layer.is_shown) fill(layer);
    }
    return apply_visibility();
  }

  Result<void> set_visibility(double visibility) override {
    visibility_ = visibility;
    return apply_visibility();
  }

  Result<void> move(std::int32_t left, std::int32_t top) override {
    const std::int32_t last_left = std::exchange(area_.left, left), last_top = std::exchange(area_.top, top);
    place_windows();
    for (const Layer& layer : layers_) {
      clip_to_shape(layer, XCB_SHAPE_SO_SET, 0, 0);
      clip_to_shape(layer, XCB_SHAPE_SO_UNION, last_left - left, last_top - top);
    }
    return finish();
  }

  Result<void> raise() override {
    if (const auto active = desktops_->check_active(desktop_); !active) return active;
    return move(area_.left, area_.top);
  }

private:
  struct Layer {
    bool holds_highlights;
    double strength;  // of its colours
    xcb_window_t window = XCB_NONE;
    std::vector<PaintedPart> parts = {};
    bool is_shown = false;
  };

  static xcb_rectangle_t area_of(const PaintedPart& part) {
    const auto& [left, top, width, height] = part.area;
    return {static_cast<std::int16_t>(left), static_cast<std::int16_t>(top), static_cast<std::uint16_t>(width),
            static_cast<std::uint16_t>(height)};
  }

  void set_shape(const Layer& layer) const {
    std::vector<xcb_rectangle_t> parts(layer.parts.size());
    std::ranges::transform(layer.parts, parts.begin(), area_of);
    clip_to_shape(layer, XCB_SHAPE_SO_SET, 0, 0);
    xcb_shape_rectangles(*x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_BOUNDING, XCB_CLIP_ORDERING_YX_SORTED, layer.window, 0, 0,
                         static_cast<std::uint32_t>(parts.size()), parts.data());
    clip_to_shape(layer, XCB_SHAPE_SO_UNION, 0, 0);
  }

  /// The clip hides nothing, but also tells where the marks were before. People may still see them there when whoever
  /// takes pictures hears of the change.
  void clip_to_shape(const Layer& layer, xcb_shape_op_t operation, std::int32_t left, std::int32_t top) const {
    xcb_shape_combine(*x_, operation, XCB_SHAPE_SK_CLIP, XCB_SHAPE_SK_BOUNDING, layer.window,
                      static_cast<std::int16_t>(left), static_cast<std::int16_t>(top), layer.window);
  }

  /// The window itself takes only one copy: servers compare each rectangle that is drawn on it, also when they draw its
  /// background, with each piece of its shape.
  void fill(const Layer& layer) const {
    const auto width = static_cast<std::uint16_t>(area_.width), height = static_cast<std::uint16_t>(area_.height);
    const xcb_pixmap_t picture = xcb_generate_id(*x_);
    xcb_create_pixmap(*x_, x_->screen().root_depth, picture, layer.window, width, height);
    const xcb_gcontext_t brush = xcb_generate_id(*x_);
    const std::uint32_t no = 0;
    xcb_create_gc(*x_, brush, picture, XCB_GC_GRAPHICS_EXPOSURES, &no);
    std::map<std::uint32_t, std::vector<xcb_rectangle_t>> by_color;
    for (const PaintedPart& part : layer.parts) by_color[part.color].push_back(area_of(part));
    for (const auto& [color, parts] : by_color) {
      xcb_change_gc(*x_, brush, XCB_GC_FOREGROUND, &color);
      xcb_poly_fill_rectangle(*x_, picture, brush, static_cast<std::uint32_t>(parts.size()), parts.data());
    }
    xcb_copy_area(*x_, picture, layer.window, brush, 0, 0, 0, 0, width, height);
    xcb_free_gc(*x_, brush);
    xcb_free_pixmap(*x_, picture);
  }

  Result<void> apply_visibility() {
    const xcb_atom_t opacity = x_->atom("_NET_WM_WINDOW_OPACITY");
    const bool is_visible = is_composited_ ? visibility_ > 0 : visibility_ >= 1;
    for (Layer& layer : layers_) {
      const auto value = static_cast<std::uint32_t>(std::round(visibility_ * layer.strength * 0xffffffff));
      xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, layer.window, opacity, XCB_ATOM_CARDINAL, 32, 1, &value);
      const bool was_shown = std::exchange(layer.is_shown, is_visible && !layer.parts.empty());
      if (was_shown && !layer.is_shown) xcb_unmap_window(*x_, layer.window);
      if (was_shown || !layer.is_shown) continue;
      place_windows();
      xcb_map_window(*x_, layer.window);
      fill(layer);
    }
    return finish();
  }

  /// Brings those that are shown to their place, before all others and in their order. Whoever takes pictures hears of
  /// each step, so the others stay where they are.
  void place_windows() const {
    for (const Layer& layer : layers_) {
      if (!layer.is_shown) continue;
      const std::array<std::uint32_t, 3> place = {static_cast<std::uint32_t>(area_.left),
                                                  static_cast<std::uint32_t>(area_.top), XCB_STACK_MODE_ABOVE};
      xcb_configure_window(*x_, layer.window, XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_STACK_MODE,
                           place.data());
    }
  }

  /// Waits for the server, so that nobody draws faster than it can show.
  Result<void> finish() const { return x_->check(xcb_no_operation_checked(*x_)); }

  const std::shared_ptr<X11Desktops> desktops_;
  const std::string desktop_;
  const std::shared_ptr<X11Connection> x_;  // all windows go with it
  Rectangle area_;
  /// Compositing managers paint a shadow around what lets nothing through, and that of MATE's fills the screen.
  std::array<Layer, 2> layers_{
      {{.holds_highlights = true, .strength = 0.35}, {.holds_highlights = false, .strength = 0.996}}};
  double visibility_ = 1;
  bool is_composited_ = false;
};

}  // namespace

Result<std::unique_ptr<Overlay>> open_x11_overlay(std::shared_ptr<X11Desktops> desktops, const Rectangle& area,
                                                  std::string_view title) {
  auto desktop = desktops->input_desktop();
  if (!desktop) return tl::unexpected(desktop.error());
  auto x = X11Connection::open(*desktop);
  if (!x) return tl::unexpected(x.error());
  auto overlay = std::make_unique<X11Overlay>(std::move(desktops), std::move(*desktop), std::move(*x), area);
  if (const auto opened = overlay->open(title); !opened) return tl::unexpected(opened.error());
  return overlay;
}

}  // namespace zelto::platform
