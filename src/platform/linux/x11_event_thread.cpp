#include "platform/linux/x11_event_thread.hpp"

#include <poll.h>
#include <sys/eventfd.h>

#include <array>
#include <string>

#include "async/threads.hpp"

namespace zelto::platform {

X11EventThread::X11EventThread(std::shared_ptr<X11Connection> x, std::string_view name, Handlers handlers)
    : x_(std::move(x)), handlers_(std::move(handlers)), stop_(eventfd(0, EFD_CLOEXEC)) {
  thread_ = std::thread([this, name = std::string(name)] {
    async::name_this_thread(name);
    async::leave_signals_to_application();
    serve();
    runs_ = false;
  });
}

X11EventThread::~X11EventThread() {
  eventfd_write(stop_, 1);
  thread_.join();
}

void X11EventThread::serve() {
  constexpr int longest_pause_ms = 1000;
  std::array<pollfd, 2> wanted{{{xcb_get_file_descriptor(*x_), POLLIN, 0}, {stop_, POLLIN, 0}}};
  while (wanted[1].revents == 0) {
    while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x_)}) handlers_.on_event(*event);
    if (!x_->is_alive()) return;
    handlers_.on_pause();
    // What an answer brought along shows no more at the socket.
    const X11Reply<xcb_generic_event_t> event{xcb_poll_for_queued_event(*x_)};
    if (event) handlers_.on_event(*event);
    xcb_flush(*x_);
    // Looked at each time, or events that never pause would keep the end from being seen.
    poll(wanted.data(), wanted.size(), event ? 0 : longest_pause_ms);
  }
  handlers_.on_stop();
}

}  // namespace zelto::platform
