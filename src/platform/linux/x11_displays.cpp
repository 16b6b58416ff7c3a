#include "platform/linux/x11_displays.hpp"

#include <xcb/randr.h>
#include <xcb/xfixes.h>

#include "platform/linux/x11_event_thread.hpp"

namespace zelto::platform {

Result<std::vector<DisplayOutput>> monitors_of(const X11Connection& x) {
  if (!x.has_monitors()) return tl::unexpected(Failure::not_found());
  const auto reply = x.reply(xcb_randr_get_monitors_reply, xcb_randr_get_monitors(x, x.root(), 1));
  if (!reply) return tl::unexpected(reply.error());
  std::vector<DisplayOutput> outputs;
  for (auto monitor = xcb_randr_get_monitors_monitors_iterator(reply->get()); monitor.rem > 0;
       xcb_randr_monitor_info_next(&monitor)) {
    const auto name = x.atom_name(monitor.data->name);
    if (!name) return tl::unexpected(name.error());
    outputs.push_back({.name = *name,
                       .adapter = 0,
                       .output = static_cast<std::uint32_t>(outputs.size()),
                       .is_attached = true,
                       .left = monitor.data->x,
                       .top = monitor.data->y,
                       .right = monitor.data->x + monitor.data->width,
                       .bottom = monitor.data->y + monitor.data->height});
  }
  return outputs;
}

Result<std::vector<DisplayOutput>> X11Displays::outputs() {
  const auto x = desktops_->connection();
  if (!x) return tl::unexpected(x.error());
  if ((*x)->belongs_to_wayland()) return tl::unexpected(Failure::belongs_to_wayland());
  return monitors_of(**x);
}

Result<Rectangle> X11Displays::virtual_bounds() {
  const auto x = desktops_->connection();
  if (!x) return tl::unexpected(x.error());
  return (*x)->reply(xcb_get_geometry_reply, xcb_get_geometry(**x, (*x)->root())).map([](const auto& root) {
    return Rectangle{0, 0, root->width, root->height};
  });
}

Result<PointerShape> X11Displays::pointer_shape() {
  const auto x = desktops_->connection();
  if (!x) return tl::unexpected(x.error());
  if (!(*x)->has_cursor_images()) return tl::unexpected(Failure::not_found());
  const auto cursor =
      (*x)->reply(xcb_xfixes_get_cursor_image_and_name_reply, xcb_xfixes_get_cursor_image_and_name(**x));
  if (!cursor) return tl::unexpected(cursor.error());
  return pointer_shape_of({xcb_xfixes_get_cursor_image_and_name_name(cursor->get()),
                           static_cast<std::size_t>(xcb_xfixes_get_cursor_image_and_name_name_length(cursor->get()))});
}

std::shared_ptr<void> X11Displays::watch_pointer(std::function<void()> on_change) {
  const auto x = X11Connection::open(desktops_->thread_desktop());
  if (!x || !(*x)->has_cursor_images()) return nullptr;
  xcb_xfixes_select_cursor_input(**x, (*x)->root(), XCB_XFIXES_CURSOR_NOTIFY_MASK_DISPLAY_CURSOR);
  return std::make_shared<X11EventThread>(
      *x, "zelto-pointer",
      X11EventThread::Handlers{.on_event = [on_change = std::move(on_change)](const auto&) { on_change(); },
                               .on_pause = [] {},
                               .on_stop = [] {}});
}

}  // namespace zelto::platform
