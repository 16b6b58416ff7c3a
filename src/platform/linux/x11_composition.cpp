/*
 * Composes a picture of one area of the screen in a pixmap, without the windows that are to be
 * left out. Where no compositing manager runs, it is drawn from the contents of the other windows,
 * above a background window made for this. Where one runs, the screen is copied and just the
 * places of the left-out windows are composed, or keep what was seen there before. Events merely
 * mark what is stale; take_changes then brings layers_ and stack_ up to date and tells which areas
 * changed, and draw relies on both for the rows it is asked for.
 */
#include "platform/linux/x11_composition.hpp"

#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/shape.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <array>
#include <span>

#include "platform/linux/x11_managers_screen.hpp"

namespace zelto::platform {
namespace {

// Works with ends that lie just outside, so rectangles that merely touch share nothing and give an
// empty one. From -10 with a width of 30 and from 0 with a width of 100, the common part starts at
// 0 and is 20 wide. Lengths become signed first, because windows can start left of or above the
// screen.
Rectangle common_part(const Rectangle& a, const Rectangle& b) {
  const std::int32_t left = std::max(a.left, b.left), top = std::max(a.top, b.top);
  const auto end = [](std::int32_t start, std::uint32_t length) { return start + static_cast<std::int32_t>(length); };
  const std::int32_t right = std::min(end(a.left, a.width), end(b.left, b.width));
  const std::int32_t bottom = std::min(end(a.top, a.height), end(b.top, b.height));
  if (left >= right || top >= bottom) return {};
  return {left, top, static_cast<std::uint32_t>(right - left), static_cast<std::uint32_t>(bottom - top)};
}

// X requests carry positions in 16 bits. Values beyond that wrap instead of stopping at the limit:
// 32,768 becomes -32,768.
std::int16_t narrow(std::int32_t value) {
  return static_cast<std::int16_t>(value);
}

/// Compositing managers paint the root by themselves: with the picture that this names, or grey.
std::optional<xcb_pixmap_t> wallpaper_of(const X11Connection& x) {
  const auto name =
      x.reply(xcb_get_property_reply, xcb_get_property(x, 0, x.root(), x.atom("_XROOTPMAP_ID"), XCB_ATOM_PIXMAP, 0, 1));
  // A property that is missing or of another type comes back without a value, and the cast below
  // needs exactly one value of 32 bits.
  if (!name || (*name)->format != 32 || (*name)->value_len != 1) return std::nullopt;
  const xcb_pixmap_t picture = *static_cast<const xcb_pixmap_t*>(xcb_get_property_value(name->get()));
  // The property can outlive its pixmap, so the server is asked whether it exists. Its depth must
  // be the root's, because use_screen reads it in the format of the root's visual.
  const auto geometry = x.reply(xcb_get_geometry_reply, xcb_get_geometry(x, picture));
  return geometry && (*geometry)->depth == x.screen().root_depth ? std::optional(picture) : std::nullopt;
}

}  // namespace

Result<std::unique_ptr<X11Composition>> X11Composition::open(X11LeftOutWindows& left_out, const Rectangle& area,
                                                             std::uint32_t last_picture) {
  // The object exists before anything is made on the server, so if prepare fails halfway, the
  // destructor frees what there is.
  std::unique_ptr<X11Composition> composition(new X11Composition(left_out, area));
  if (const auto prepared = composition->prepare(); !prepared) return tl::unexpected(prepared.error());
  // Has to follow prepare, which makes the canvas and whatever keep fills it with.
  if (left_out.are_marks() && has_managers_screen(left_out.connection())) composition->keep(last_picture);
  return composition;
}

// Each id is XCB_NONE until its step in the preparation was reached, so this also clears up after
// one that stopped early. The flush is needed because xcb holds requests back and the connection
// isn't closed here.
X11Composition::~X11Composition() {
  for (auto& [window, layer] : layers_) give_up(layer);
  if (background_ != XCB_NONE) xcb_destroy_window(x_, background_);
  if (wallpaper_ != XCB_NONE) xcb_render_free_picture(x_, wallpaper_);
  if (screen_copier_ != XCB_NONE) xcb_free_gc(x_, screen_copier_);
  for (const xcb_xfixes_region_t region : {screen_part_, composed_part_}) {
    if (region != XCB_NONE) xcb_xfixes_destroy_region(x_, region);
  }
  if (canvas_picture_ != XCB_NONE) xcb_render_free_picture(x_, canvas_picture_);
  if (canvas_ != XCB_NONE) xcb_free_pixmap(x_, canvas_);
  xcb_flush(x_);
}

// Frees what the server holds for a layer; the entry itself goes with the map it is in.
void X11Composition::give_up(Layer& layer) const {
  if (layer.contents != XCB_NONE) xcb_render_free_picture(x_, layer.contents);
  // That of a window which is gone went along with it; the server's complaint is read with the events.
  if (layer.damage != XCB_NONE) xcb_damage_destroy(x_, layer.damage);
}

Result<void> X11Composition::prepare() {
  if (!x_.has_composite() || !x_.has_damage()) return tl::unexpected(Failure::not_found());
  const auto formats = x_.reply(xcb_render_query_pict_formats_reply, xcb_render_query_pict_formats(x_));
  if (!formats) return tl::unexpected(formats.error());
  // Pictures need the format of a visual, but windows tell just the visual, so this table is
  // filled once for all of them.
  for (auto screen = xcb_render_query_pict_formats_screens_iterator(formats->get()); screen.rem > 0;
       xcb_render_pictscreen_next(&screen)) {
    for (auto depth = xcb_render_pictscreen_depths_iterator(screen.data); depth.rem > 0;
         xcb_render_pictdepth_next(&depth)) {
      const std::span visuals(xcb_render_pictdepth_visuals(depth.data), depth.data->num_visuals);
      for (const xcb_render_pictvisual_t& visual : visuals) formats_[visual.visual] = visual.format;
    }
  }
  // The canvas has the size of the area, not of the screen: its corner 0, 0 is the area's left top
  // corner, which the drawing methods subtract.
  canvas_ = xcb_generate_id(x_);
  xcb_create_pixmap(x_, x_.screen().root_depth, canvas_, x_.root(), static_cast<std::uint16_t>(area_.width),
                    static_cast<std::uint16_t>(area_.height));
  canvas_picture_ = xcb_generate_id(x_);
  // Waiting for this one answer covers the pixmap too, since no picture can be made of a pixmap
  // that failed.
  const auto made = x_.check(
      xcb_render_create_picture_checked(x_, canvas_picture_, canvas_, formats_[x_.screen().root_visual], 0, nullptr));
  return made ? show_background() : made;
}

/// The root has no contents of its own that could be had, but a window below all others can look like it. People would
/// see that window where a compositing manager runs: some show whatever places itself before all others.
Result<void> X11Composition::show_background() {
  if (has_compositing_manager(x_)) return use_screen();
  // Asked anew, because xcb's setup data keeps the size that the root had when the connection was
  // opened.
  const auto root = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, x_.root()));
  if (!root) return tl::unexpected(root.error());
  background_ = xcb_generate_id(x_);
  // The values stand in the order of their mask bits: a background that continues the root's, then
  // override-redirect, which keeps window managers from framing or moving the window.
  const std::array<std::uint32_t, 2> values = {XCB_BACK_PIXMAP_PARENT_RELATIVE, 1};
  xcb_create_window(x_, XCB_COPY_FROM_PARENT, background_, x_.root(), 0, 0, (*root)->width, (*root)->height, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXMAP | XCB_CW_OVERRIDE_REDIRECT,
                    values.data());
  // An input shape without rectangles lets clicks through to the root.
  xcb_shape_rectangles(x_, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, background_, 0, 0, 0,
                       nullptr);
  keep_keyboard_away(x_, background_);
  const std::uint32_t below = XCB_STACK_MODE_BELOW;
  // New windows start on top, so it goes to the bottom before it is shown; otherwise it would
  // cover the whole desktop for a moment.
  xcb_configure_window(x_, background_, XCB_CONFIG_WINDOW_STACK_MODE, &below);
  return x_.check(xcb_map_window_checked(x_, background_));
}

// Prepares for copying the screen: a copier, two regions that copy_screen fills anew each time,
// and a wallpaper for places where no window lies.
Result<void> X11Composition::use_screen() {
  screen_copier_ = xcb_generate_id(x_);
  // By default a copy from the root leaves out the windows on it, hence the first value. The
  // second turns off the events that the server would otherwise send for each copy.
  const std::array<std::uint32_t, 2> values = {XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, 0};
  xcb_create_gc(x_, screen_copier_, x_.root(), XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, values.data());
  for (xcb_xfixes_region_t* const region : {&screen_part_, &composed_part_}) {
    *region = xcb_generate_id(x_);
    xcb_xfixes_create_region(x_, *region, 0, nullptr);
  }
  wallpaper_ = xcb_generate_id(x_);
  if (const auto picture = wallpaper_of(x_)) {
    // A picture smaller than the root is repeated like tiles.
    const std::uint32_t repeat = XCB_RENDER_REPEAT_NORMAL;
    return x_.check(xcb_render_create_picture_checked(x_, wallpaper_, *picture, formats_[x_.screen().root_visual],
                                                      XCB_RENDER_CP_REPEAT, &repeat));
  }
  return x_.check(xcb_render_create_solid_fill_checked(x_, wallpaper_, {0x8080, 0x8080, 0x8080, 0xffff}));
}

// Fills the canvas once with what stands in for the covered places until the screen shows them.
// From then on read_windows reads no layers and draw just copies the uncovered parts, so whatever
// gets covered stays as it was last copied.
void X11Composition::keep(std::uint32_t last_picture) {
  keeps_what_was_seen_ = true;
  const auto width = static_cast<std::uint16_t>(area_.width), height = static_cast<std::uint16_t>(area_.height);
  if (last_picture == XCB_NONE) {
    xcb_render_composite(x_, XCB_RENDER_PICT_OP_SRC, wallpaper_, XCB_NONE, canvas_picture_, narrow(area_.left),
                         narrow(area_.top), 0, 0, 0, 0, width, height);
  } else {
    // The last picture is a shared memory segment. Its image must have the size of the area and
    // the root's depth, since the request states these as its layout, from offset 0.
    xcb_shm_put_image(x_, canvas_, screen_copier_, width, height, 0, 0, width, height, 0, 0, x_.screen().root_depth,
                      XCB_IMAGE_FORMAT_Z_PIXMAP, 0, last_picture, 0);
  }
}

// Notes what an event makes stale and asks the server nothing, so that many events cost a single
// reading in take_changes. Areas are in the root's coordinates.
void X11Composition::on_event(const xcb_generic_event_t& event) {
  // The highest bit marks events that a program sent by itself; without the mask those would match
  // no type.
  const std::uint8_t type = event.response_type & 0x7f;
  const auto layer_of = [&](xcb_window_t window) {
    const auto found = layers_.find(window);
    return found == layers_.end() ? nullptr : &found->second;
  };
  if (type == x_.damage_event()) {
    const auto& damage = reinterpret_cast<const xcb_damage_notify_event_t&>(event);
    Layer* const layer = layer_of(damage.drawable);
    if (layer == nullptr) return;
    // Damage counts from inside the border, but the layer's area starts outside of it: at 100 with
    // a border of 2, damage at 5 lies at 107.
    layer->damaged.push_back({layer->area.left + layer->border + damage.area.x,
                              layer->area.top + layer->border + damage.area.y, damage.area.width, damage.area.height});
    has_damage_ = true;
  } else if (type == x_.shape_event()) {
    // A layer that isn't current is taken for changed by the next reading, even if its area is the
    // same.
    if (Layer* const layer = layer_of(reinterpret_cast<const xcb_shape_notify_event_t&>(event).affected_window)) {
      layer->is_current = false;
    }
    has_new_layout_ = true;
  } else if (type >= XCB_CREATE_NOTIFY && type <= XCB_CIRCULATE_REQUEST) {
    // A window gets a new pixmap whenever it is shown or changes its size.
    Layer* layer = nullptr;
    if (type == XCB_MAP_NOTIFY) layer = layer_of(reinterpret_cast<const xcb_map_notify_event_t&>(event).window);
    if (type == XCB_CONFIGURE_NOTIFY) {
      const auto& changed = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
      // Left-out windows have no layer, so their moves need no new reading of all windows.
      if (left_out_.include(changed.window)) return;
      layer = layer_of(changed.window);
      // The event gives the size without the border, the layer's area with both sides: 800 with a
      // border of 1 is 802. If the size is the same, the window was just moved or restacked, and
      // its pixmap still holds.
      const std::uint32_t border = 2 * std::uint32_t{changed.border_width};
      if (layer != nullptr && layer->area.width == changed.width + border &&
          layer->area.height == changed.height + border) {
        layer = nullptr;
      }
    }
    if (layer != nullptr) layer->is_current = false;
    has_new_layout_ = true;
  }
}

// Gives the areas to draw again, in the root's coordinates; they may overlap or lie outside the
// area of this picture. Damage comes first, while the layers that it was noted in still exist, as
// reading the windows can drop some.
Result<std::vector<Rectangle>> X11Composition::take_changes() {
  std::vector<Rectangle> changes;
  if (std::exchange(has_damage_, false)) {
    for (auto& [window, layer] : layers_) {
      if (layer.damaged.empty()) continue;
      // Forgetting the damage before looking at the window loses nothing: what changes in between is told again.
      xcb_damage_subtract(x_, layer.damage, XCB_NONE, XCB_NONE);
      changes.insert(changes.end(), layer.damaged.begin(), layer.damaged.end());
      layer.damaged.clear();
      // A program can change its frame along with its contents. Then the whole window counts as
      // changed, because places that had been hidden may show now, and the reverse.
      const Rectangle seen_before = std::exchange(layer.seen, seen_part(window, layer));
      if (layer.seen != seen_before) changes.push_back(layer.area);
    }
  }
  if (std::exchange(has_new_layout_, false)) {
    const auto moved = read_windows();
    if (!moved) return moved;
    changes.insert(changes.end(), moved->begin(), moved->end());
  }
  return changes;
}

// Builds layers_ and stack_ anew from the server's windows, lowest first, and gives the areas
// where the picture can differ. Layers of known windows move over with their damage and contents,
// so what still holds isn't made again.
Result<std::vector<Rectangle>> X11Composition::read_windows() {
  const bool has_manager = has_compositing_manager(x_);
  // The way of composing was chosen by whether a manager ran at the start; once one has started or
  // ended, this object no longer fits.
  is_outdated_ = has_manager != uses_screen();
  if (keeps_what_was_seen_) return {};
  // Transparency shows on screen just where a manager blends the windows. Without one, the server
  // puts their pixels there as they are.
  const std::uint8_t over = has_manager ? XCB_RENDER_PICT_OP_OVER : XCB_RENDER_PICT_OP_SRC;
  const auto tree = x_.reply(xcb_query_tree_reply, xcb_query_tree(x_, x_.root()));
  if (!tree) return tl::unexpected(tree.error());
  const std::span windows(xcb_query_tree_children(tree->get()),
                          static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  // All questions leave before the first answer is read.
  struct Questions {
    xcb_get_window_attributes_cookie_t attributes;
    xcb_get_geometry_cookie_t geometry;
    xcb_shape_query_extents_cookie_t shape;
  };
  std::vector<Questions> questions;
  for (const xcb_window_t window : windows) {
    questions.push_back(
        {xcb_get_window_attributes(x_, window), xcb_get_geometry(x_, window), xcb_shape_query_extents(x_, window)});
  }
  Layers old = std::exchange(layers_, {});
  const std::vector<xcb_window_t> old_stack = std::exchange(stack_, {});
  std::vector<Rectangle> changes;
  for (std::size_t i = 0; i < windows.size(); ++i) {
    const xcb_window_t window = windows[i];
    // All three answers are fetched before the window is judged, so none stays behind in xcb when
    // it is skipped. A window that closed in the meantime yields errors here and is passed over.
    const auto attributes = x_.reply(xcb_get_window_attributes_reply, questions[i].attributes);
    const auto geometry = x_.reply(xcb_get_geometry_reply, questions[i].geometry);
    const auto shape = x_.reply(xcb_shape_query_extents_reply, questions[i].shape);
    if (!attributes || !geometry || !shape || (*attributes)->map_state != XCB_MAP_STATE_VIEWABLE ||
        (*attributes)->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT || left_out_.include(window)) {
      continue;
    }
    const std::uint32_t border = 2 * std::uint32_t{(*geometry)->border_width};
    const Rectangle area{(*geometry)->x, (*geometry)->y, (*geometry)->width + border, (*geometry)->height + border};
    // A new entry is replaced by the known layer, if there is one. Those of skipped windows remain
    // in the old map and are given up at the end.
    Layer& layer = layers_[window];
    if (const auto known = old.extract(window)) layer = std::move(known.mapped());
    // The size of stack_ is the position this window is about to take. If B closes in A, B, C,
    // then A is as before, but C comes to position 1, where B was, and counts as changed.
    const bool is_as_before = layer.is_current && layer.area == area && stack_.size() < old_stack.size() &&
                              old_stack[stack_.size()] == window;
    if (!is_as_before) {
      // Both places need drawing: the one it has now, and the one it left.
      changes.push_back(area);
      changes.push_back(layer.area);
    }
    stack_.push_back(window);
    if (layer.damage == XCB_NONE) {
      layer.damage = xcb_generate_id(x_);
      // Made once for each window and kept over new pixmaps. At this level the server reports
      // again only when the box around the damage grows, so take_changes must subtract the damage
      // to hear of later changes.
      xcb_damage_create(x_, layer.damage, window, XCB_DAMAGE_REPORT_LEVEL_BOUNDING_BOX);
      xcb_shape_select_input(x_, window, 1);
    }
    if (!layer.is_current || layer.area.width != area.width || layer.area.height != area.height) {
      if (layer.contents != XCB_NONE) xcb_render_free_picture(x_, layer.contents);
      const xcb_pixmap_t pixmap = xcb_generate_id(x_);
      // Names the pixmap that the window has at this moment, covered parts included. After a
      // change of size it would still name the old one, which is why the picture is made again
      // then.
      xcb_composite_name_window_pixmap(x_, window, pixmap);
      layer.contents = xcb_generate_id(x_);
      xcb_render_create_picture(x_, layer.contents, pixmap, formats_[(*attributes)->visual], 0, nullptr);
      // The picture holds on to the pixmap, so the name can go at once.
      xcb_free_pixmap(x_, pixmap);
    }
    layer.area = area;
    layer.border = (*geometry)->border_width;
    layer.is_shaped = (*shape)->bounding_shaped != 0;
    // Just windows of depth 32 have an alpha channel to blend with.
    layer.operation = (*geometry)->depth == 32 ? over : std::uint8_t{XCB_RENDER_PICT_OP_SRC};
    // Follows the new area and border, which seen_part reads. It costs several questions to the
    // server, so it is spared for windows that stayed as they were.
    if (!is_as_before) layer.seen = seen_part(window, layer);
    layer.is_current = true;
  }
  // What is left was closed, hidden or left out since the last reading; what lay below it comes
  // into view.
  for (auto& [window, layer] : old) {
    changes.push_back(layer.area);
    give_up(layer);
  }
  return changes;
}

/// Around their edges frames have room for the mouse, which compositing managers don't show.
Rectangle X11Composition::seen_part(xcb_window_t window, const Layer& layer) const {
  // Without a manager the server shows frames whole, room for the mouse included.
  if (!uses_screen()) return layer.area;
  const auto tree = x_.reply(xcb_query_tree_reply, xcb_query_tree(x_, window));
  if (!tree) return layer.area;
  const std::span children(xcb_query_tree_children(tree->get()),
                           static_cast<std::size_t>(xcb_query_tree_children_length(tree->get())));
  // All questions leave before the first answer is read: some programs have hundreds of parts.
  const xcb_atom_t name = x_.atom("_NET_FRAME_EXTENTS");
  std::vector<xcb_get_property_cookie_t> questions;
  for (const xcb_window_t child : children) {
    questions.push_back(xcb_get_property(x_, 0, child, name, XCB_ATOM_CARDINAL, 0, 4));
  }
  Rectangle seen = layer.area;
  for (std::size_t i = 0; i < children.size(); ++i) {
    const auto frame = x_.reply(xcb_get_property_reply, questions[i]);
    // Children without the property, or with one of another shape, don't mark a visible frame; if
    // none does, the whole area counts as seen.
    if (!frame || (*frame)->format != 32 || (*frame)->value_len != 4) continue;
    const auto geometry = x_.reply(xcb_get_geometry_reply, xcb_get_geometry(x_, children[i]));
    if (!geometry) continue;
    const auto side = [&](std::size_t number) {
      const auto* const sides = static_cast<const std::uint32_t*>(xcb_get_property_value(frame->get()));
      // The values come from other programs. Limited to 32,767, they can't overflow the signed
      // sums below: 0xffffffff would otherwise turn into -1.
      return static_cast<std::int32_t>(std::min(sides[number], 0x7fffu));
    };
    const std::int32_t left = side(0), right = side(1), top = side(2), bottom = side(3);
    // The child's place counts from inside the frame's border and is widened by its four sides.
    // With a frame at 100, no border, a child at 20 and a left side of 5, the visible part starts
    // at 115, so 15 columns are dropped. The common part keeps wrong values from reaching beyond
    // the window.
    seen = common_part(layer.area, {layer.area.left + layer.border + (*geometry)->x - left,
                                    layer.area.top + layer.border + (*geometry)->y - top,
                                    static_cast<std::uint32_t>(left + (*geometry)->width + right),
                                    static_cast<std::uint32_t>(top + (*geometry)->height + bottom)});
  }
  return seen;
}

void X11Composition::draw(std::uint32_t top, std::uint32_t end) {
  // Rows count from the top of the canvas, without the end: rows 10 to 60 of an area that starts
  // at 200 become 210 with a height of 50.
  const Rectangle part{area_.left, area_.top + static_cast<std::int32_t>(top), area_.width, end - top};
  // Comes before the clip is set, since it also works out composed_part_ for these rows' drawing.
  // Without a screen copy that region is XCB_NONE, which means no clip at all.
  if (uses_screen()) copy_screen(part);
  if (keeps_what_was_seen_) return;
  xcb_xfixes_set_picture_clip_region(x_, canvas_picture_, composed_part_, 0, 0);
  // What lies below a window that fills the part need not be drawn.
  const auto hides_all_below = [&](xcb_window_t window) {
    // Shaped or blended windows let something through, and the seen part must hold all of the
    // rows, so that nothing below could show.
    const Layer& layer = layers_.at(window);
    return !layer.is_shaped && layer.operation == XCB_RENDER_PICT_OP_SRC && common_part(layer.seen, part) == part;
  };
  // Searches from the top, so it finds the highest window that hides the rest. The base of a
  // reverse iterator lies one behind its element: if B fills the part in A, B, C, it points to C,
  // and one back is B, where drawing starts.
  const auto lowest = std::find_if(stack_.rbegin(), stack_.rend(), hides_all_below);
  const auto first = lowest == stack_.rend() ? stack_.begin() : lowest.base() - 1;
  if (wallpaper_ != XCB_NONE && lowest == stack_.rend()) {
    // The source position is the place on the root, so a repeated wallpaper lines up with the
    // screen whatever area is drawn.
    xcb_render_composite(x_, XCB_RENDER_PICT_OP_SRC, wallpaper_, XCB_NONE, canvas_picture_, narrow(part.left),
                         narrow(part.top), 0, 0, 0, narrow(static_cast<std::int32_t>(top)),
                         static_cast<std::uint16_t>(part.width), static_cast<std::uint16_t>(part.height));
  }
  for (auto window = first; window != stack_.end(); ++window) {
    const Layer& layer = layers_.at(*window);
    const Rectangle visible = common_part(layer.seen, part);
    if (visible.width > 0) draw(*window, layer, visible);
  }
  // The clip stays with the picture on the server until it is taken away.
  xcb_xfixes_set_picture_clip_region(x_, canvas_picture_, XCB_NONE, 0, 0);
}

/// All but what those windows cover.
void X11Composition::copy_screen(const Rectangle& part) {
  // The regions are in the canvas's coordinates, because a clip applies where the copy arrives.
  const xcb_rectangle_t rows{0, narrow(part.top - area_.top), static_cast<std::uint16_t>(part.width),
                             static_cast<std::uint16_t>(part.height)};
  // Copied before it is moved, so that the region of the left-out windows keeps its place on the
  // root.
  xcb_xfixes_copy_region(x_, left_out_.place(SteadyClock::now()), composed_part_);
  xcb_xfixes_translate_region(x_, composed_part_, narrow(-area_.left), narrow(-area_.top));
  xcb_xfixes_set_region(x_, screen_part_, 1, &rows);
  // What remains are the rows without the places to be composed. The copy thus leaves those alone,
  // and they hold their former content until layers are drawn there.
  xcb_xfixes_subtract_region(x_, screen_part_, composed_part_, screen_part_);
  xcb_xfixes_set_gc_clip_region(x_, screen_copier_, screen_part_, 0, 0);
  xcb_copy_area(x_, left_out_.screen(), canvas_, screen_copier_, narrow(part.left), narrow(part.top), rows.x, rows.y,
                rows.width, rows.height);
}

void X11Composition::draw(xcb_window_t window, const Layer& layer, const Rectangle& part) const {
  const std::int32_t left = layer.area.left - area_.left, top = layer.area.top - area_.top;
  if (layer.is_shaped) {
    const std::uint32_t shape = xcb_generate_id(x_);
    xcb_xfixes_create_region_from_window(x_, shape, window, XCB_SHAPE_SK_BOUNDING);
    // The shape counts from inside the border, so the border is added to bring it to its place on
    // the canvas.
    xcb_xfixes_translate_region(x_, shape, narrow(left + layer.border), narrow(top + layer.border));
    // A new clip replaces the one before it. Without this the window would be drawn over the
    // copied screen as well.
    if (uses_screen()) xcb_xfixes_intersect_region(x_, shape, composed_part_, shape);
    xcb_xfixes_set_picture_clip_region(x_, canvas_picture_, shape, 0, 0);
    // The clip has its own copy of the region, so this one isn't needed after the request.
    xcb_xfixes_destroy_region(x_, shape);
  }
  // The pixmap includes the border, so the source counts from the outer corner. For an area from
  // 100 and a window from 80, column 20 of the window goes to column 0 of the canvas.
  xcb_render_composite(x_, layer.operation, layer.contents, XCB_NONE, canvas_picture_,
                       narrow(part.left - layer.area.left), narrow(part.top - layer.area.top), 0, 0,
                       narrow(part.left - area_.left), narrow(part.top - area_.top),
                       static_cast<std::uint16_t>(part.width), static_cast<std::uint16_t>(part.height));
  // Gives the next layer the common clip back; otherwise it would be cut to this window's shape.
  if (layer.is_shaped) xcb_xfixes_set_picture_clip_region(x_, canvas_picture_, composed_part_, 0, 0);
}

}  // namespace zelto::platform
