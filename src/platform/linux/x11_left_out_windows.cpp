#include "platform/linux/x11_left_out_windows.hpp"

#include <fmt/format.h>
#include <xcb/composite.h>
#include <xcb/shape.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <span>

namespace zelto::platform {
namespace {

/// The root bears it, too, with the time at which the last of these windows was made.
constexpr const char* name_of_mark = "_ZELTO_LEFT_OUT_OF_PICTURES";

/// How long a compositing manager may take to paint the screen anew when a window is gone.
constexpr Duration time_to_repaint = std::chrono::seconds(1);

/// Of the computer, so that all its processes agree.
std::uint32_t milliseconds_now() {
  using std::chrono::milliseconds;
  return static_cast<std::uint32_t>(
      std::chrono::duration_cast<milliseconds>(SteadyClock::now().time_since_epoch()).count());
}

Result<void> keep_windows_whole(const X11Connection& x) {
  if (!x.has_composite()) return tl::unexpected(Failure::not_found());
  return x.check(xcb_composite_redirect_subwindows_checked(x, x.root(), XCB_COMPOSITE_REDIRECT_AUTOMATIC));
}

}  // namespace

Result<xcb_window_t> make_left_out_window(const X11Connection& x, const Rectangle& area, std::string_view title) {
  // Or the server would not have the contents of what lies beneath, and there would be nothing to show in its place.
  if (const auto kept = keep_windows_whole(x); !kept) return tl::unexpected(kept.error());
  const xcb_window_t window = xcb_generate_id(x);
  const std::array<std::uint32_t, 2> values = {x.screen().black_pixel, 1};
  const auto made = x.check(
      xcb_create_window_checked(x, XCB_COPY_FROM_PARENT, window, x.root(), static_cast<std::int16_t>(area.left),
                                static_cast<std::int16_t>(area.top), static_cast<std::uint16_t>(area.width),
                                static_cast<std::uint16_t>(area.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                                XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values.data()));
  if (!made) return tl::unexpected(made.error());
  xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8,
                      static_cast<std::uint32_t>(title.size()), title.data());
  set_mark(x, window, {});
  const std::uint32_t now = milliseconds_now();
  xcb_change_property(x, XCB_PROP_MODE_REPLACE, x.root(), x.atom(name_of_mark), XCB_ATOM_CARDINAL, 32, 1, &now);
  keep_keyboard_away(x, window);
  xcb_shape_rectangles(x, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, window, 0, 0, 0, nullptr);
  return window;
}

void set_mark(const X11Connection& x, xcb_window_t window, const X11LeftOutMark& mark) {
  const std::array<std::uint32_t, 2> values = {1, mark.bare_screen};
  xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, x.atom(name_of_mark), XCB_ATOM_CARDINAL, 32, values.size(),
                      values.data());
}

std::optional<X11LeftOutMark> mark_of(const X11Connection& x, xcb_window_t window) {
  const auto property =
      x.reply(xcb_get_property_reply, xcb_get_property(x, 0, window, x.atom(name_of_mark), XCB_ATOM_CARDINAL, 0, 2));
  if (!property) return std::nullopt;
  X11LeftOutMark mark{.is_left_out = (*property)->value_len > 0};
  if ((*property)->format == 32 && (*property)->value_len == 2) {
    mark.bare_screen = static_cast<const std::uint32_t*>(xcb_get_property_value(property->get()))[1];
  }
  return mark;
}

void keep_keyboard_away(const X11Connection& x, xcb_window_t window) {
  const xcb_atom_t type = x.atom("_NET_WM_WINDOW_TYPE_NOTIFICATION");
  xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, x.atom("_NET_WM_WINDOW_TYPE"), XCB_ATOM_ATOM, 32, 1, &type);
}

xcb_atom_t selection_of_compositing_manager(const X11Connection& x) {
  int number = 0;
  auto screens = xcb_setup_roots_iterator(xcb_get_setup(x));
  for (; screens.rem > 0 && screens.data->root != x.root(); xcb_screen_next(&screens)) ++number;
  return x.atom(fmt::format("_NET_WM_CM_S{}", number));
}

bool has_compositing_manager(const X11Connection& x) {
  const xcb_atom_t selection = selection_of_compositing_manager(x);
  const auto owner = x.reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(x, selection));
  return owner && (*owner)->owner != XCB_NONE;
}

X11LeftOutWindows::X11LeftOutWindows(const X11Connection& x) : x_(x) {}

Result<void> X11LeftOutWindows::prepare() {
  if (!x_.has_composite()) return {};  // so none can be there
  for (xcb_xfixes_region_t* const region : {&place_, &recent_place_, &old_place_}) {
    *region = xcb_generate_id(x_);
    xcb_xfixes_create_region(x_, *region, 0, nullptr);
  }
  const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_change_window_attributes(x_, x_.root(), XCB_CW_EVENT_MASK, &events);
  const auto tree = x_.reply(xcb_query_tree_reply, xcb_query_tree(x_, x_.root()));
  if (!tree) return tl::unexpected(tree.error());
  const std::span windows(xcb_query_tree_children(tree->get()),
                          static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  for (const xcb_window_t window : windows) {
    const auto mark = mark_of(x_, window);
    if (!mark || !mark->is_left_out) continue;
    if (is_visible(window)) show(window, mark->bare_screen);
  }
  return {};
}

bool X11LeftOutWindows::is_visible(xcb_window_t window) const {
  const auto attributes = x_.reply(xcb_get_window_attributes_reply, xcb_get_window_attributes(x_, window));
  return attributes && (*attributes)->map_state == XCB_MAP_STATE_VIEWABLE;
}

xcb_window_t X11LeftOutWindows::screen() const {
  const auto known = std::ranges::find_if(shown_, [](const auto& entry) { return entry.second != XCB_NONE; });
  return known == shown_.end() ? x_.root() : known->second;
}

bool X11LeftOutWindows::are_in_screen() const {
  return std::ranges::any_of(shown_, [](const auto& entry) { return entry.second == XCB_NONE; });
}

bool X11LeftOutWindows::are_marks() const {
  return std::ranges::all_of(shown_, [&](const auto& entry) {
    const auto shape = x_.reply(xcb_shape_query_extents_reply, xcb_shape_query_extents(x_, entry.first));
    return entry.second != XCB_NONE || !shape || (*shape)->bounding_shaped != 0;
  });
}

xcb_xfixes_region_t X11LeftOutWindows::place(Instant now) {
  if (now > begin_of_recent_place_ + time_to_repaint) {
    std::swap(recent_place_, old_place_);
    xcb_xfixes_set_region(x_, recent_place_, 0, nullptr);
    begin_of_recent_place_ = now;
  }
  for (const auto& [window, bare_screen] : shown_) {
    if (bare_screen == XCB_NONE) add_place_of(window, XCB_SHAPE_SK_BOUNDING);
  }
  xcb_xfixes_union_region(x_, recent_place_, old_place_, place_);
  return place_;
}

void X11LeftOutWindows::show(xcb_window_t window, xcb_window_t bare_screen) {
  shown_[window] = bare_screen;
  xcb_shape_select_input(x_, window, 1);
}

void X11LeftOutWindows::add_place_of(xcb_window_t window, xcb_shape_kind_t kind) {
  const auto geometry = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, window));
  if (!geometry) return;
  const xcb_xfixes_region_t shape = xcb_generate_id(x_);
  xcb_xfixes_create_region_from_window(x_, shape, window, kind);
  xcb_xfixes_translate_region(x_, shape, (*geometry)->x, (*geometry)->y);
  xcb_xfixes_union_region(x_, recent_place_, shape, recent_place_);
  xcb_xfixes_destroy_region(x_, shape);
}

void X11LeftOutWindows::on_event(const xcb_generic_event_t& event) {
  const std::uint8_t type = event.response_type & 0x7f;
  if (type == x_.shape_event()) {
    const auto& changed = reinterpret_cast<const xcb_shape_notify_event_t&>(event);
    const auto known = shown_.find(changed.affected_window);
    const bool is_in_screen = known != shown_.end() && known->second == XCB_NONE;
    if (is_in_screen && changed.shape_kind == XCB_SHAPE_SK_CLIP) add_place_of(known->first, XCB_SHAPE_SK_CLIP);
    return;
  }
  switch (type) {
    case XCB_MAP_NOTIFY:
      return on_map(reinterpret_cast<const xcb_map_notify_event_t&>(event));
    case XCB_UNMAP_NOTIFY:
      return forget(reinterpret_cast<const xcb_unmap_notify_event_t&>(event).window);
    case XCB_DESTROY_NOTIFY:
      return forget(reinterpret_cast<const xcb_destroy_notify_event_t&>(event).window);
    default:
      break;
  }
}

void X11LeftOutWindows::on_map(const xcb_map_notify_event_t& event) {
  const auto mark = mark_of(x_, event.window);
  if (mark && mark->is_left_out) {
    show(event.window, mark->bare_screen);
    if (mark->bare_screen == XCB_NONE) add_place_of(event.window, XCB_SHAPE_SK_CLIP);
    ++version_;
  }
  if (event.override_redirect != 0 && !is_visible(event.window) && is_last_one_new()) {
    // It came and went, perhaps while a picture was taken, and nobody knows any more what it was, or where. Another one
    // may have its name by now.
    const xcb_rectangle_t everywhere{0, 0, x_.screen().width_in_pixels, x_.screen().height_in_pixels};
    xcb_xfixes_set_region(x_, recent_place_, 1, &everywhere);
    ++version_;
    expect_traces();
  }
}

/// Otherwise what came and went was a menu or the like.
bool X11LeftOutWindows::is_last_one_new() const {
  const auto time = x_.reply(xcb_get_property_reply,
                             xcb_get_property(x_, 0, x_.root(), x_.atom(name_of_mark), XCB_ATOM_CARDINAL, 0, 1));
  if (!time || (*time)->format != 32 || (*time)->value_len != 1) return false;
  const std::uint32_t age = milliseconds_now() - *static_cast<std::uint32_t*>(xcb_get_property_value(time->get()));
  return std::chrono::milliseconds(age) < time_to_repaint;
}

void X11LeftOutWindows::forget(xcb_window_t window) {
  const auto gone = shown_.extract(window);
  if (!gone) return;
  ++version_;
  if (gone.mapped() == XCB_NONE && !are_in_screen()) expect_traces();
}

void X11LeftOutWindows::expect_traces() {
  if (!has_compositing_manager(x_)) return;
  end_of_traces_ = SteadyClock::now() + time_to_repaint;
  ++version_;
}

}  // namespace zelto::platform
