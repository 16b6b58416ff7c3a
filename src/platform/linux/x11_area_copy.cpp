#include "platform/linux/x11_area_copy.hpp"

#include <poll.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <thread>

#include "base/secret.hpp"

namespace zelto::platform {
namespace {

/// Nobody sees more pictures than this, but each one costs.
constexpr Duration shortest_interval = std::chrono::milliseconds(16);

/// For changes that nothing tells of.
constexpr Duration longest_interval = std::chrono::seconds(1);

/// Fetching rows that did not change is cheaper than one more question to the server.
constexpr std::uint32_t rows_worth_a_question = 32;

bool has_bgra_pixels(const X11Connection& x) {
  const xcb_setup_t* const setup = xcb_get_setup(x);
  if (setup->image_byte_order != XCB_IMAGE_ORDER_LSB_FIRST) return false;
  bool is_four_bytes = false;
  for (auto format = xcb_setup_pixmap_formats_iterator(setup); format.rem > 0; xcb_format_next(&format)) {
    if (format.data->depth == x.screen().root_depth) is_four_bytes = format.data->bits_per_pixel == 32;
  }
  if (!is_four_bytes) return false;
  for (auto depth = xcb_screen_allowed_depths_iterator(&x.screen()); depth.rem > 0; xcb_depth_next(&depth)) {
    for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem > 0; xcb_visualtype_next(&visual)) {
      if (visual.data->visual_id != x.screen().root_visual) continue;
      return visual.data->red_mask == 0xff0000 && visual.data->green_mask == 0xff00 && visual.data->blue_mask == 0xff;
    }
  }
  return false;
}

}  // namespace

Result<std::unique_ptr<X11AreaCopy>> X11AreaCopy::open(const std::string& display, const Rectangle& area) {
  auto x = X11Connection::open(display);
  if (!x) return tl::unexpected(x.error());
  std::unique_ptr<X11AreaCopy> copy(new X11AreaCopy(std::move(*x), area));
  if (const auto prepared = copy->prepare(); !prepared) return tl::unexpected(prepared.error());
  return copy;
}

X11AreaCopy::~X11AreaCopy() {
  if (memory_.empty()) return;
  wipe(memory_);
  munmap(memory_.data(), memory_.size());
}

Result<void> X11AreaCopy::prepare() {
  const auto root = x_->reply(xcb_get_geometry_reply, xcb_get_geometry(*x_, x_->root()));
  if (!root) return tl::unexpected(root.error());
  const bool is_on_screen = area_.left >= 0 && area_.top >= 0 && area_.width >= 1 && area_.height >= 1 &&
                            std::int64_t{area_.left} + area_.width <= (*root)->width &&
                            std::int64_t{area_.top} + area_.height <= (*root)->height;
  if (!is_on_screen) return tl::unexpected(Failure::x_error(XCB_MATCH));
  is_bgra_ = has_bgra_pixels(*x_);
  if (is_bgra_) {
    if (const auto ready = prepare_memory(); !ready) return ready;
  }
  add_rows({0, area_.height});
  if (const auto ready = left_out_.prepare(); !ready) return ready;
  if (x_->has_damage()) {
    for (xcb_xfixes_region_t* const region : {&damaged_parts_, &hidden_parts_}) {
      *region = xcb_generate_id(*x_);
      xcb_xfixes_create_region(*x_, *region, 0, nullptr);
    }
  }
  return watch(left_out_.screen());
}

Result<void> X11AreaCopy::watch(xcb_window_t screen) {
  if (std::exchange(screen_, screen) == screen || !x_->has_damage()) return {};
  if (damage_ != XCB_NONE) xcb_damage_destroy(*x_, damage_);
  damage_ = xcb_generate_id(*x_);
  return x_->check(xcb_damage_create_checked(*x_, damage_, screen_, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY));
}

Result<void> X11AreaCopy::prepare_memory() {
  const std::size_t size = std::size_t{4} * area_.width * area_.height;
  const int file = memfd_create("screen", MFD_CLOEXEC);
  if (file < 0) return tl::unexpected(Failure::system_call(errno));
  void* memory = MAP_FAILED;
  if (ftruncate(file, static_cast<off_t>(size)) == 0) {
    memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  }
  if (memory == MAP_FAILED) {
    const Failure failure = Failure::system_call(errno);
    close(file);
    return tl::unexpected(failure);
  }
  memory_ = {static_cast<std::uint8_t*>(memory), size};
  if (!x_->has_shared_memory()) {
    close(file);
    return {};
  }
  segment_ = xcb_generate_id(*x_);
  // The request takes the file over. A server that refuses it sends its pictures through the socket.
  if (!x_->check(xcb_shm_attach_fd_checked(*x_, segment_, file, 0))) segment_ = XCB_NONE;
  return {};
}

Result<bool> X11AreaCopy::wait_for_change(Duration limit) {
  const Instant end = SteadyClock::now() + limit;
  while (true) {
    read_events();
    if (!x_->is_alive()) return tl::unexpected(Failure::access_lost());
    if (has_news_ || !changed_.empty()) {
      // Damage elsewhere on the screen is news, too, and may come all the time.
      const Instant earliest = last_look_ + shortest_interval;
      std::this_thread::sleep_until(std::min(earliest, end));
      if (earliest > end) return false;
      if (const auto taken = take_damage(); !taken) return tl::unexpected(taken.error());
      if (!changed_.empty()) return true;
      continue;
    }
    if (!hears_of_changes()) {
      std::this_thread::sleep_until(end);
      return true;
    }
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - SteadyClock::now());
    if (left.count() <= 0) return false;
    pollfd wanted{xcb_get_file_descriptor(*x_), POLLIN, 0};
    poll(&wanted, 1, static_cast<int>(left.count()));
  }
}

void X11AreaCopy::read_events() {
  while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x_)}) {
    left_out_.on_event(*event);
    if (composition_) composition_->on_event(*event);
    has_news_ |= composition_ == nullptr || composition_->uses_screen();
  }
  // What happens to windows that pictures leave out must not hold up what happens beneath them. Nothing tells when
  // their last traces are gone.
  if (composition_) {
    const Instant now = SteadyClock::now();
    has_news_ |= composition_->has_news() || left_out_.version() != known_version_ || !left_out_.are_shown(now) ||
                 now > last_look_ + longest_interval;
  }
}

/// While a window is shown that pictures leave out, they are put together from the others. Whenever one comes or goes
/// the server may begin to keep those anew.
Result<void> X11AreaCopy::choose_source() {
  const bool is_composed = left_out_.are_shown(SteadyClock::now());
  const bool is_known = std::exchange(known_version_, left_out_.version()) == left_out_.version();
  const bool is_outdated = composition_ && composition_->is_outdated();
  if (is_known && !is_outdated && is_composed == (composition_ != nullptr)) return {};
  composition_ = nullptr;
  add_rows({0, area_.height});
  if (!watch(left_out_.screen())) return tl::unexpected(Failure::access_lost());
  if (!is_composed) return {};
  auto composition = X11Composition::open(left_out_, area_, has_picture_ ? segment_ : XCB_NONE);
  // Rather no picture than one with that window in it.
  if (!composition) return tl::unexpected(Failure::access_lost());
  composition_ = std::move(*composition);
  return {};
}

Result<void> X11AreaCopy::take_damage() {
  last_look_ = SteadyClock::now();
  if (const auto chosen = choose_source(); !chosen) return chosen;
  if (!hears_of_changes()) {
    add_rows({0, area_.height});
    return {};
  }
  if (!has_news_) return {};
  has_news_ = false;
  if (composition_) {
    const auto changes = composition_->take_changes();
    if (!changes) return tl::unexpected(changes.error());
    for (const Rectangle& part : *changes) add_part(part);
    if (!composition_->uses_screen()) return {};
  }
  // Forgetting the damage before looking at the screen loses nothing: what changes in between is told again.
  xcb_damage_subtract(*x_, damage_, XCB_NONE, damaged_parts_);
  if (composition_) {
    const xcb_xfixes_region_t place = left_out_.place(last_look_);
    xcb_xfixes_union_region(*x_, hidden_parts_, damaged_parts_, hidden_parts_);
    xcb_xfixes_subtract_region(*x_, hidden_parts_, place, damaged_parts_);
    xcb_xfixes_intersect_region(*x_, hidden_parts_, place, hidden_parts_);
  }
  const auto parts = x_->reply(xcb_xfixes_fetch_region_reply, xcb_xfixes_fetch_region(*x_, damaged_parts_));
  if (!parts) return tl::unexpected(parts.error());
  const std::span rectangles(xcb_xfixes_fetch_region_rectangles(parts->get()),
                             static_cast<std::size_t>(xcb_xfixes_fetch_region_rectangles_length(parts->get())));
  for (const xcb_rectangle_t& part : rectangles) add_part({part.x, part.y, part.width, part.height});
  return {};
}

void X11AreaCopy::add_part(const Rectangle& part) {
  const std::int64_t left = std::int64_t{part.left} - area_.left;
  const std::int64_t top = std::int64_t{part.top} - area_.top;
  if (left >= area_.width || left + part.width <= 0 || top >= area_.height || top + part.height <= 0) return;
  add_rows({static_cast<std::uint32_t>(std::max<std::int64_t>(top, 0)),
            static_cast<std::uint32_t>(std::min<std::int64_t>(top + part.height, area_.height))});
}

void X11AreaCopy::add_rows(Rows rows) {
  const auto is_near = [&](const Rows& other) {
    return rows.first <= other.end + rows_worth_a_question && other.first <= rows.end + rows_worth_a_question;
  };
  // Those that are near `rows` follow each other, since all are in order and apart.
  const auto first = std::ranges::find_if(changed_, is_near);
  if (first == changed_.end()) {
    changed_.insert(std::ranges::lower_bound(changed_, rows.first, {}, &Rows::first), rows);
    return;
  }
  const auto last = std::find_if_not(first, changed_.end(), is_near);
  *first = {std::min(first->first, rows.first), std::max((last - 1)->end, rows.end)};
  changed_.erase(first + 1, last);
}

Result<std::span<const std::uint8_t>> X11AreaCopy::refresh() {
  do {
    read_events();
    if (const auto taken = take_damage(); !taken) return tl::unexpected(taken.error());
    // A mark that came meanwhile would be kept as what it hides.
    read_events();
    if (left_out_.version() != known_version_) continue;
    for (const Rows& rows : changed_) {
      // Servers refuse the area after the screen became smaller.
      if (!fetch(rows)) return tl::unexpected(Failure::access_lost());
    }
    // The copies brought along the events before them: a window that pictures leave out may have come just in time to
    // be in one.
    read_events();
  } while (left_out_.version() != known_version_);
  has_picture_ = true;
  changed_.clear();
  return memory_;
}

Result<void> X11AreaCopy::fetch(Rows rows) {
  const std::size_t row_size = std::size_t{4} * area_.width;
  const std::size_t offset = row_size * rows.first;
  const std::uint32_t height = rows.end - rows.first;
  if (composition_) composition_->draw(rows.first, rows.end);
  const xcb_drawable_t source = composition_ ? composition_->picture() : screen_;
  const auto x = static_cast<std::int16_t>(composition_ ? 0 : area_.left);
  const auto y = static_cast<std::int16_t>((composition_ ? 0 : area_.top) + static_cast<std::int32_t>(rows.first));
  const auto width = static_cast<std::uint16_t>(area_.width);
  if (segment_ != XCB_NONE) {
    const auto reply =
        x_->reply(xcb_shm_get_image_reply,
                  xcb_shm_get_image(*x_, source, x, y, width, static_cast<std::uint16_t>(height), ~0u,
                                    XCB_IMAGE_FORMAT_Z_PIXMAP, segment_, static_cast<std::uint32_t>(offset)));
    if (!reply) return tl::unexpected(reply.error());
    return {};
  }
  const auto reply = x_->reply(xcb_get_image_reply, xcb_get_image(*x_, XCB_IMAGE_FORMAT_Z_PIXMAP, source, x, y, width,
                                                                  static_cast<std::uint16_t>(height), ~0u));
  if (!reply) return tl::unexpected(reply.error());
  const std::size_t size = row_size * height;
  if (static_cast<std::size_t>(xcb_get_image_data_length(reply->get())) < size) {
    return tl::unexpected(Failure::system_call(EPROTO));
  }
  std::memcpy(memory_.data() + offset, xcb_get_image_data(reply->get()), size);
  wipe(xcb_get_image_data(reply->get()), size);
  return {};
}

}  // namespace zelto::platform
