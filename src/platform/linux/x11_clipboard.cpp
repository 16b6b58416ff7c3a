#include "platform/linux/x11_clipboard.hpp"

#include <algorithm>
#include <atomic>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "async/threads.hpp"

namespace zelto::platform {

/// Owns the clipboard of one server for as long as nobody else copies something.
class X11Clipboard::Owner {
public:
  static Result<std::unique_ptr<Owner>> open(const std::string& display) {
    auto x = X11Connection::open(display);
    if (!x) return tl::unexpected(x.error());
    std::unique_ptr<Owner> owner(new Owner(std::move(*x), display));
    const auto created = owner->x_->check(
        xcb_create_window_checked(*owner->x_, XCB_COPY_FROM_PARENT, owner->window_, owner->x_->root(), 0, 0, 1, 1, 0,
                                  XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr));
    if (!created) return tl::unexpected(created.error());
    owner->thread_ = std::thread([&server = *owner] { server.serve(); });
    return owner;
  }

  ~Owner() {
    if (!thread_.joinable()) return;
    is_closing_ = true;
    // An event ends the wait for events.
    xcb_client_message_event_t end{};
    end.response_type = XCB_CLIENT_MESSAGE;
    end.format = 32;
    end.window = window_;
    xcb_send_event(*x_, 0, window_, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&end));
    xcb_flush(*x_);
    thread_.join();
  }

  bool serves(const std::string& display) const { return display == display_ && x_->is_alive(); }

  Result<void> offer(SecretText text) {
    {
      const std::lock_guard lock(mutex_);
      text_ = std::move(text);
    }
    xcb_set_selection_owner(*x_, window_, clipboard_, XCB_CURRENT_TIME);
    const auto owner = x_->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x_, clipboard_));
    if (!owner) return tl::unexpected(owner.error());
    if ((*owner)->owner != window_) return tl::unexpected(Failure::access_denied());
    return {};
  }

private:
  Owner(std::shared_ptr<X11Connection> x, std::string display)
      : x_(std::move(x)), display_(std::move(display)), window_(xcb_generate_id(*x_)) {
    clipboard_ = x_->atom("CLIPBOARD");
    targets_ = x_->atom("TARGETS");
    for (const std::string_view name : {"UTF8_STRING", "text/plain;charset=utf-8", "text/plain", "TEXT"}) {
      forms_.push_back(x_->atom(name));
    }
  }

  void serve() {
    async::name_this_thread("zelto-clipboard");
    async::leave_signals_to_application();
    while (const X11Reply<xcb_generic_event_t> event{xcb_wait_for_event(*x_)}) {
      const std::uint8_t type = event->response_type & 0x7f;
      if (is_closing_) return;
      if (type == XCB_SELECTION_REQUEST) {
        answer(reinterpret_cast<const xcb_selection_request_event_t&>(*event));
      } else if (type == XCB_SELECTION_CLEAR) {
        forget_when_replaced();
      }
    }
  }

  void answer(const xcb_selection_request_event_t& request) {
    xcb_selection_notify_event_t answer{};
    answer.response_type = XCB_SELECTION_NOTIFY;
    answer.time = request.time;
    answer.requestor = request.requestor;
    answer.selection = request.selection;
    answer.target = request.target;
    // Old programs name no property and mean the one called like the target.
    answer.property = request.property != XCB_ATOM_NONE ? request.property : request.target;
    if (request.target == targets_) {
      std::vector<xcb_atom_t> known = forms_;
      known.push_back(targets_);
      xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, request.requestor, answer.property, XCB_ATOM_ATOM, 32,
                          static_cast<std::uint32_t>(known.size()), known.data());
    } else if (std::ranges::find(forms_, request.target) != forms_.end()) {
      const std::lock_guard lock(mutex_);
      const bool is_any_text = request.target == forms_.back();
      xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, request.requestor, answer.property,
                          is_any_text ? forms_.front() : request.target, 8, static_cast<std::uint32_t>(text_.size()),
                          text_.view().data());
    } else {
      answer.property = XCB_ATOM_NONE;
    }
    xcb_send_event(*x_, 0, request.requestor, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&answer));
    xcb_flush(*x_);
  }

  void forget_when_replaced() {
    const auto owner = x_->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x_, clipboard_));
    const std::lock_guard lock(mutex_);
    if (owner && (*owner)->owner != window_) text_.clear();
  }

  const std::shared_ptr<X11Connection> x_;
  const std::string display_;
  const xcb_window_t window_;
  xcb_atom_t clipboard_ = XCB_ATOM_NONE;
  xcb_atom_t targets_ = XCB_ATOM_NONE;
  std::vector<xcb_atom_t> forms_;
  std::atomic<bool> is_closing_ = false;
  std::mutex mutex_;
  SecretText text_;
  std::thread thread_;
};

X11Clipboard::X11Clipboard(std::shared_ptr<X11Desktops> desktops) : desktops_(std::move(desktops)) {}

X11Clipboard::~X11Clipboard() = default;

Result<void> X11Clipboard::set_text(SecretText text) {
  const std::string desktop = desktops_->thread_desktop();
  const std::lock_guard lock(mutex_);
  if (!owner_ || !owner_->serves(desktop)) {
    owner_ = nullptr;
    auto opened = Owner::open(desktop);
    if (!opened) return tl::unexpected(opened.error());
    owner_ = std::move(*opened);
  }
  return owner_->offer(std::move(text));
}

}  // namespace zelto::platform
