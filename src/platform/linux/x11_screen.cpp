#include "platform/linux/x11_screen.hpp"

#include <xcb/randr.h>

#include <cerrno>
#include <utility>

#include "platform/linux/x11_area_copy.hpp"

namespace zelto::platform {
namespace {

/// True while a monitor of this name has this area.
Result<bool> has_monitor(const X11Connection& x, xcb_atom_t name, const Rectangle& area) {
  const auto reply = x.reply(xcb_randr_get_monitors_reply, xcb_randr_get_monitors(x, x.root(), 1));
  if (!reply) return tl::unexpected(reply.error());
  for (auto monitor = xcb_randr_get_monitors_monitors_iterator(reply->get()); monitor.rem > 0;
       xcb_randr_monitor_info_next(&monitor)) {
    const xcb_randr_monitor_info_t& now = *monitor.data;
    if (now.name == name && Rectangle{now.x, now.y, now.width, now.height} == area) return true;
  }
  return false;
}

class Stream : public ScreenStream {
public:
  Stream(std::shared_ptr<X11Desktops> desktops, std::string desktop, std::unique_ptr<X11AreaCopy> copy,
         const Rectangle& area, xcb_atom_t monitor)
      : desktops_(std::move(desktops)),
        desktop_(std::move(desktop)),
        copy_(std::move(copy)),
        area_(area),
        monitor_(monitor) {}

  Result<ScreenPicture> next_picture(Duration limit) override {
    const auto has_changed = copy_->wait_for_change(limit);
    if (!has_changed) return tl::unexpected(has_changed.error());
    const auto same_monitor = has_monitor(copy_->connection(), monitor_, area_);
    if (!same_monitor) return tl::unexpected(same_monitor.error());
    if (!*same_monitor || !desktops_->check_active(desktop_)) return tl::unexpected(Failure::access_lost());
    if (!*has_changed) return tl::unexpected(Failure::timed_out());
    ScreenPicture picture{.width = area_.width,
                          .height = area_.height,
                          .pitch = std::size_t{4} * area_.width,
                          .is_bgra = copy_->is_bgra()};
    if (!picture.is_bgra) return picture;
    const auto memory = copy_->refresh();
    if (!memory) return tl::unexpected(memory.error());
    picture.memory = *memory;
    return picture;
  }

  Result<void> release_picture() override { return {}; }

private:
  std::shared_ptr<X11Desktops> desktops_;
  const std::string desktop_;
  std::unique_ptr<X11AreaCopy> copy_;
  const Rectangle area_;
  const xcb_atom_t monitor_;
};

class Region : public ScreenRegion {
public:
  explicit Region(std::unique_ptr<X11AreaCopy> copy) : copy_(std::move(copy)) {}
  Result<bool> wait_for_change(Duration limit) override { return copy_->wait_for_change(limit); }
  Result<std::span<const std::uint8_t>> grab_region() override { return copy_->refresh(); }

private:
  std::unique_ptr<X11AreaCopy> copy_;
};

}  // namespace

Result<std::string> X11Screen::reachable_desktop() {
  const auto x = desktops_->connection();
  if (!x) return tl::unexpected(x.error());
  if ((*x)->belongs_to_wayland()) return tl::unexpected(Failure::belongs_to_wayland());
  std::string desktop = desktops_->thread_desktop();
  if (!desktops_->check_active(desktop)) return tl::unexpected(Failure::access_denied());
  return desktop;
}

Result<std::unique_ptr<ScreenStream>> X11Screen::open_stream(const DisplayOutput& output) {
  auto desktop = reachable_desktop();
  if (!desktop) return tl::unexpected(desktop.error());
  const Rectangle area{output.left, output.top, static_cast<std::uint32_t>(output.right - output.left),
                       static_cast<std::uint32_t>(output.bottom - output.top)};
  auto copy = X11AreaCopy::open(*desktop, area);
  if (!copy) return tl::unexpected(copy.error());
  const X11Connection& x = (*copy)->connection();
  if (!(*copy)->hears_of_changes()) return tl::unexpected(Failure::system_call(ENOTSUP));
  const xcb_atom_t name = x.atom(output.name);
  return std::make_unique<Stream>(desktops_, std::move(*desktop), std::move(*copy), area, name);
}

Result<std::unique_ptr<ScreenRegion>> X11Screen::open_region(const Rectangle& area) {
  const auto desktop = reachable_desktop();
  if (!desktop) return tl::unexpected(desktop.error());
  auto copy = X11AreaCopy::open(*desktop, area);
  if (!copy) return tl::unexpected(copy.error());
  if (!(*copy)->is_bgra()) return tl::unexpected(Failure::system_call(ENOTSUP));
  return std::make_unique<Region>(std::move(*copy));
}

}  // namespace zelto::platform
