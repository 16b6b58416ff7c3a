#include "platform/linux/x11_desktops.hpp"

#include <poll.h>

#include <atomic>
#include <utility>

namespace zelto::platform {
namespace {

/// The library only notices that a server has ended when it reads.
bool is_usable(const std::shared_ptr<X11Connection>& x) {
  if (!x || !x->is_alive()) return false;
  pollfd server{xcb_get_file_descriptor(*x), POLLRDHUP, 0};
  return ::poll(&server, 1, 0) == 0;
}

}  // namespace

struct X11Desktops::ThreadDesktop {
  std::uint64_t owner = 0;
  std::string name;
  std::shared_ptr<X11Connection> connection;
};

X11Desktops::X11Desktops(std::string own_display, ActiveDisplay active)
    : id_([] {
        static std::atomic<std::uint64_t> last = 0;
        return ++last;
      }()),
      own_display_(std::move(own_display)),
      active_(std::move(active)) {}

#pragma clang diagnostic ignored "-Wexit-time-destructors"  // this one ends with its thread
X11Desktops::ThreadDesktop& X11Desktops::of_this_thread() {
  static thread_local ThreadDesktop desktop;
  if (desktop.owner != id_) desktop = {id_, own_display_, nullptr};
  return desktop;
}

Result<std::string> X11Desktops::input_desktop() {
  const std::lock_guard lock(mutex_);
  return active_();
}

std::string X11Desktops::thread_desktop() {
  return of_this_thread().name;
}

Result<void> X11Desktops::move_thread(const std::string& desktop) {
  ThreadDesktop& mine = of_this_thread();
  ThreadDesktop before = std::exchange(mine, {id_, desktop, nullptr});
  const auto connected = connection();
  if (connected) return {};
  mine = std::move(before);
  return tl::unexpected(connected.error());
}

bool X11Desktops::is_interactive() {
  const auto connected = connection();
  return connected && !(*connected)->belongs_to_wayland();
}

Result<std::shared_ptr<X11Connection>> X11Desktops::connection() {
  ThreadDesktop& mine = of_this_thread();
  if (is_usable(mine.connection)) return mine.connection;
  const bool is_lost = mine.connection != nullptr;
  {
    const std::lock_guard lock(mutex_);
    mine.connection = connections_[mine.name].lock();
  }
  if (is_usable(mine.connection)) return mine.connection;
  mine.connection = nullptr;
  auto opened = X11Connection::open(mine.name);
  if (!opened) return is_lost ? tl::unexpected(Failure::access_lost()) : opened;
  const std::lock_guard lock(mutex_);
  connections_[mine.name] = *opened;
  mine.connection = std::move(*opened);
  return mine.connection;
}

Result<void> X11Desktops::check_active(const std::string& display) {
  const auto active = input_desktop();
  if (!active) return tl::unexpected(active.error());
  if (*active != display) return tl::unexpected(Failure::access_lost());
  return {};
}

}  // namespace zelto::platform
