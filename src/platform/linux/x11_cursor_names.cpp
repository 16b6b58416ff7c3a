#include <algorithm>
#include <iterator>
#include <string_view>

#include "platform/linux/x11_displays.hpp"

namespace zelto::platform {
namespace {

struct NamedShape {
  std::string_view name;
  PointerShape shape;
};

/// The names of the X cursor font, of style sheets and of the large toolkits, sorted.
constexpr NamedShape named_shapes[] = {
    {"all-scroll", PointerShape::grab},
    {"bd_double_arrow", PointerShape::resize_nwse},
    {"bottom_left_corner", PointerShape::resize_nesw},
    {"bottom_right_corner", PointerShape::resize_nwse},
    {"bottom_side", PointerShape::resize_ns},
    {"circle", PointerShape::not_allowed},
    {"closedhand", PointerShape::grab},
    {"col-resize", PointerShape::resize_ew},
    {"cross", PointerShape::crosshair},
    {"cross_reverse", PointerShape::crosshair},
    {"crossed_circle", PointerShape::not_allowed},
    {"crosshair", PointerShape::crosshair},
    {"diamond_cross", PointerShape::crosshair},
    {"dnd-no-drop", PointerShape::not_allowed},
    {"dnd-none", PointerShape::not_allowed},
    {"double_arrow", PointerShape::resize_ns},
    {"e-resize", PointerShape::resize_ew},
    {"ew-resize", PointerShape::resize_ew},
    {"fd_double_arrow", PointerShape::resize_nesw},
    {"fleur", PointerShape::grab},
    {"forbidden", PointerShape::not_allowed},
    {"grab", PointerShape::grab},
    {"grabbing", PointerShape::grab},
    {"h_double_arrow", PointerShape::resize_ew},
    {"half-busy", PointerShape::wait},
    {"hand", PointerShape::pointing},
    {"hand1", PointerShape::grab},
    {"hand2", PointerShape::pointing},
    {"ibeam", PointerShape::ibeam},
    {"left_ptr_watch", PointerShape::wait},
    {"left_side", PointerShape::resize_ew},
    {"move", PointerShape::grab},
    {"n-resize", PointerShape::resize_ns},
    {"ne-resize", PointerShape::resize_nesw},
    {"nesw-resize", PointerShape::resize_nesw},
    {"no-drop", PointerShape::not_allowed},
    {"not-allowed", PointerShape::not_allowed},
    {"ns-resize", PointerShape::resize_ns},
    {"nw-resize", PointerShape::resize_nwse},
    {"nwse-resize", PointerShape::resize_nwse},
    {"openhand", PointerShape::grab},
    {"pointer", PointerShape::pointing},
    {"pointing_hand", PointerShape::pointing},
    {"progress", PointerShape::wait},
    {"right_side", PointerShape::resize_ew},
    {"row-resize", PointerShape::resize_ns},
    {"s-resize", PointerShape::resize_ns},
    {"sb_h_double_arrow", PointerShape::resize_ew},
    {"sb_v_double_arrow", PointerShape::resize_ns},
    {"se-resize", PointerShape::resize_nwse},
    {"size_all", PointerShape::grab},
    {"size_bdiag", PointerShape::resize_nesw},
    {"size_fdiag", PointerShape::resize_nwse},
    {"size_hor", PointerShape::resize_ew},
    {"size_ver", PointerShape::resize_ns},
    {"split_h", PointerShape::resize_ew},
    {"split_v", PointerShape::resize_ns},
    {"sw-resize", PointerShape::resize_nesw},
    {"tcross", PointerShape::crosshair},
    {"text", PointerShape::ibeam},
    {"top_left_corner", PointerShape::resize_nwse},
    {"top_right_corner", PointerShape::resize_nesw},
    {"top_side", PointerShape::resize_ns},
    {"v_double_arrow", PointerShape::resize_ns},
    {"w-resize", PointerShape::resize_ew},
    {"wait", PointerShape::wait},
    {"watch", PointerShape::wait},
    {"xterm", PointerShape::ibeam},
};
static_assert(std::ranges::is_sorted(named_shapes, {}, &NamedShape::name));

}  // namespace

PointerShape pointer_shape_of(std::string_view cursor_name) {
  const auto* const found = std::ranges::lower_bound(named_shapes, cursor_name, {}, &NamedShape::name);
  return found != std::end(named_shapes) && found->name == cursor_name ? found->shape : PointerShape::arrow;
}

}  // namespace zelto::platform
