#include "platform/linux/x11_clipboard.hpp"

#include <sys/socket.h>

#include <algorithm>
#include <deque>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "async/threads.hpp"
#include "base/text.hpp"
#include "platform/linux/file_uris.hpp"
#include "platform/linux/x11_selection.hpp"

namespace zelto::platform {
namespace {

/// What is longer crosses in parts of this size.
constexpr std::size_t longest_property = 1'048'576;

constexpr std::size_t longest_content = 33'554'432;

}  // namespace

/// The content as some programs want it.
struct X11Clipboard::Form {
  std::string target;  // by which they ask for it
  std::string type;
  std::shared_ptr<const SecretBytes> content;
};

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
    // Ends the wait for events, also when the server hangs.
    ::shutdown(xcb_get_file_descriptor(*x_), SHUT_RDWR);
    thread_.join();
  }

  bool serves(const std::string& display) const { return display == display_ && x_->is_alive(); }

  Result<void> offer(const std::vector<Form>& forms) {
    std::vector<KnownForm> known;
    for (const Form& form : forms) known.push_back({x_->atom(form.target), x_->atom(form.type), form.content});
    // Until the server has answered, or a look at the owner from before would make the thread forget them.
    const std::lock_guard lock(mutex_);
    forms_ = std::move(known);
    xcb_set_selection_owner(*x_, window_, clipboard_, XCB_CURRENT_TIME);
    const auto owner = x_->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x_, clipboard_));
    if (!owner) return tl::unexpected(owner.error());
    if ((*owner)->owner != window_) return tl::unexpected(Failure::access_denied());
    return {};
  }

private:
  struct KnownForm {
    xcb_atom_t target;
    xcb_atom_t type;
    std::shared_ptr<const SecretBytes> content;
  };

  /// A long content on its way to a program, which deletes each part when it has read it.
  struct Delivery {
    xcb_window_t reader;
    xcb_atom_t property;
    xcb_atom_t type;
    std::shared_ptr<const SecretBytes> content;
    std::size_t sent = 0;
  };
  static constexpr std::size_t most_deliveries = 16;

  Owner(std::shared_ptr<X11Connection> x, std::string display)
      : x_(std::move(x)), display_(std::move(display)), window_(xcb_generate_id(*x_)) {
    clipboard_ = x_->atom("CLIPBOARD");
    targets_ = x_->atom("TARGETS");
    in_parts_ = x_->atom("INCR");
  }

  void serve() {
    async::name_this_thread("zelto-clipboard");
    async::leave_signals_to_application();
    while (const X11Reply<xcb_generic_event_t> event{xcb_wait_for_event(*x_)}) {
      const std::uint8_t type = event->response_type & 0x7f;
      if (type == XCB_SELECTION_REQUEST) {
        answer(reinterpret_cast<const xcb_selection_request_event_t&>(*event));
      } else if (type == XCB_SELECTION_CLEAR) {
        forget_when_replaced();
      } else if (type == XCB_PROPERTY_NOTIFY) {
        go_on_delivering(reinterpret_cast<const xcb_property_notify_event_t&>(*event));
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
    // Whoever asks anew has given up what was on its way, or is a new program whose window is called like an old one's.
    std::erase_if(deliveries_, [&](const Delivery& one) {
      return one.reader == request.requestor && one.property == answer.property;
    });
    const std::lock_guard lock(mutex_);
    const auto form = std::ranges::find(forms_, request.target, &KnownForm::target);
    if (request.target == targets_) {
      std::vector<xcb_atom_t> known;
      for (const KnownForm& one : forms_) known.push_back(one.target);
      known.push_back(targets_);
      xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, request.requestor, answer.property, XCB_ATOM_ATOM, 32,
                          static_cast<std::uint32_t>(known.size()), known.data());
    } else if (form == forms_.end()) {
      answer.property = XCB_ATOM_NONE;
    } else if (form->content->size() > longest_property) {
      begin_delivery({request.requestor, answer.property, form->type, form->content});
    } else {
      put(request.requestor, answer.property, form->type, *form->content);
    }
    xcb_send_event(*x_, 0, request.requestor, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&answer));
    xcb_flush(*x_);
  }

  void put(xcb_window_t reader, xcb_atom_t property, xcb_atom_t type, BytesView content) {
    xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, reader, property, type, 8,
                        static_cast<std::uint32_t>(content.size()), content.data());
  }

  void begin_delivery(Delivery delivery) {
    const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(*x_, delivery.reader, XCB_CW_EVENT_MASK, &events);
    const auto size = static_cast<std::uint32_t>(delivery.content->size());
    xcb_change_property(*x_, XCB_PROP_MODE_REPLACE, delivery.reader, delivery.property, in_parts_, 32, 1, &size);
    if (deliveries_.size() == most_deliveries) deliveries_.pop_front();  // that program is gone, or hangs
    deliveries_.push_back(std::move(delivery));
  }

  /// An empty part tells the reader that it has all.
  void go_on_delivering(const xcb_property_notify_event_t& event) {
    if (event.state != XCB_PROPERTY_DELETE) return;
    const auto delivery = std::ranges::find_if(
        deliveries_, [&](const Delivery& one) { return one.reader == event.window && one.property == event.atom; });
    if (delivery == deliveries_.end()) return;
    const BytesView rest = BytesView(*delivery->content).subspan(delivery->sent);
    const BytesView part = rest.first(std::min(rest.size(), longest_property));
    put(delivery->reader, delivery->property, delivery->type, part);
    xcb_flush(*x_);
    delivery->sent += part.size();
    if (part.empty()) deliveries_.erase(delivery);
  }

  void forget_when_replaced() {
    const std::lock_guard lock(mutex_);
    const auto owner = x_->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x_, clipboard_));
    if (owner && (*owner)->owner != window_) forms_.clear();
  }

  const std::shared_ptr<X11Connection> x_;
  const std::string display_;
  const xcb_window_t window_;
  xcb_atom_t clipboard_ = XCB_ATOM_NONE;
  xcb_atom_t targets_ = XCB_ATOM_NONE;
  xcb_atom_t in_parts_ = XCB_ATOM_NONE;
  std::mutex mutex_;
  std::vector<KnownForm> forms_;
  std::deque<Delivery> deliveries_;  // only for the thread
  std::thread thread_;
};

X11Clipboard::X11Clipboard(std::shared_ptr<X11Desktops> desktops) : desktops_(std::move(desktops)) {}

X11Clipboard::~X11Clipboard() = default;

Result<void> X11Clipboard::offer(std::vector<Form> forms) {
  const std::string desktop = desktops_->thread_desktop();
  const std::lock_guard lock(mutex_);
  if (!owner_ || !owner_->serves(desktop)) {
    owner_ = nullptr;
    auto opened = Owner::open(desktop);
    if (!opened) return tl::unexpected(opened.error());
    owner_ = std::move(*opened);
  }
  return owner_->offer(forms);
}

Result<void> X11Clipboard::set_text(SecretText text) {
  const auto content = std::make_shared<const SecretBytes>(text.bytes().begin(), text.bytes().end());
  std::vector<Form> forms;
  for (const char* const type : {"UTF8_STRING", "text/plain;charset=utf-8", "text/plain"}) {
    forms.push_back({type, type, content});
  }
  forms.push_back({"TEXT", "UTF8_STRING", content});
  return offer(std::move(forms));
}

Result<void> X11Clipboard::set_picture(SecretBytes png) {
  return offer({{"image/png", "image/png", std::make_shared<const SecretBytes>(std::move(png))}});
}

Result<void> X11Clipboard::set_files(const std::vector<std::filesystem::path>& files) {
  std::string list, copied = "copy";
  for (const auto& file : files) {
    const std::string uri = uri_of_file(file);
    list += uri + "\r\n";
    copied += "\n" + uri;
  }
  const auto form = [](const char* type, const std::string& content) {
    return Form{type, type, std::make_shared<const SecretBytes>(content.begin(), content.end())};
  };
  return offer({form("text/uri-list", list), form("x-special/gnome-copied-files", copied),
                form("x-special/mate-copied-files", copied)});
}

Result<SecretText> X11Clipboard::text() {
  // Programs also hand over what they read from old files, and no peer would take that.
  return paste_selection(desktops_->thread_desktop(), "UTF8_STRING", longest_content).map([](const SecretBytes& text) {
    SecretText repaired;
    append_repaired(repaired, as_text(text));
    return repaired;
  });
}

Result<SecretBytes> X11Clipboard::picture() {
  return paste_selection(desktops_->thread_desktop(), "image/png", longest_content);
}

Result<std::vector<std::filesystem::path>> X11Clipboard::files() {
  const auto list = paste_selection(desktops_->thread_desktop(), "text/uri-list", longest_content);
  if (!list) return tl::unexpected(list.error());
  auto files = files_of_uri_list(as_text(*list));
  if (!files) return tl::unexpected(Failure::not_found());
  return std::move(*files);
}

}  // namespace zelto::platform
