#include "platform/linux/x11_selection.hpp"

#include <poll.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <span>

#include "base/clock.hpp"
#include "platform/linux/x11_connection.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

constexpr Duration longest_pause = 3s;

/// Skips all other events. Gives up after the longest pause, and at `limit` in any case.
template <class Event, class Wanted>
bool wait_for(const X11Connection& x, Instant limit, std::uint8_t type, Wanted is_wanted) {
  const Instant end = std::min(SteadyClock::now() + longest_pause, limit);
  while (x.is_alive() && SteadyClock::now() < limit) {
    while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
      if ((event->response_type & 0x7f) == type && is_wanted(reinterpret_cast<const Event&>(*event))) return true;
    }
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - SteadyClock::now());
    if (left <= 0ms) return false;
    pollfd socket{xcb_get_file_descriptor(x), POLLIN, 0};
    poll(&socket, 1, static_cast<int>(left.count()));
  }
  return false;
}

/// The window through which one content comes.
class Paste {
public:
  Paste(const X11Connection& x, std::size_t longest, Instant end)
      : x_(x), longest_(longest), end_(end), window_(xcb_generate_id(x)), property_(x.atom("ZELTO_PASTE")) {
    const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window_, x.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
  }

  /// Some programs give their text in whatever form one asks for.
  bool is_offered(std::string_view form) {
    const auto forms = get("TARGETS");
    const xcb_atom_t wanted = x_.atom(form);
    for (std::size_t i = 0; forms && i + sizeof(wanted) <= forms->size(); i += sizeof(wanted)) {
      if (std::memcmp(forms->data() + i, &wanted, sizeof(wanted)) == 0) return true;
    }
    return false;
  }

  Result<SecretBytes> get(std::string_view form) {
    xcb_convert_selection(x_, window_, x_.atom("CLIPBOARD"), x_.atom(form), property_, XCB_CURRENT_TIME);
    xcb_flush(x_);
    bool is_given = false;
    const bool is_answered =
        wait_for<xcb_selection_notify_event_t>(x_, end_, XCB_SELECTION_NOTIFY, [&](const auto& answer) {
          is_given = answer.property != XCB_ATOM_NONE;
          return true;
        });
    if (!is_answered) return tl::unexpected(Failure::timed_out());
    if (!is_given) return tl::unexpected(Failure::not_found());
    SecretBytes content;
    const auto type = take_part(content);
    if (!type) return tl::unexpected(type.error());
    if (*type != x_.atom("INCR")) return content;
    content.clear();
    return get_in_parts();
  }

private:
  /// What is too large for one property comes piece by piece. An empty one is the last.
  Result<SecretBytes> get_in_parts() {
    SecretBytes content;
    while (true) {
      const bool is_there = wait_for<xcb_property_notify_event_t>(
          x_, end_, XCB_PROPERTY_NOTIFY,
          [&](const auto& event) { return event.atom == property_ && event.state == XCB_PROPERTY_NEW_VALUE; });
      if (!is_there) return tl::unexpected(Failure::timed_out());
      const std::size_t before = content.size();
      if (const auto type = take_part(content); !type) return tl::unexpected(type.error());
      if (content.size() == before) return content;
    }
  }

  /// Gives the type of the part.
  Result<xcb_atom_t> take_part(SecretBytes& content) {
    const auto room = static_cast<std::uint32_t>(longest_ / 4 + 1);
    const auto part =
        x_.reply(xcb_get_property_reply, xcb_get_property(x_, 1, window_, property_, XCB_ATOM_ANY, 0, room));
    if (!part) return tl::unexpected(part.error());
    const std::span bytes(static_cast<std::uint8_t*>(xcb_get_property_value(part->get())),
                          static_cast<std::size_t>(xcb_get_property_value_length(part->get())));
    const bool fits = (*part)->bytes_after == 0 && content.size() + bytes.size() <= longest_;
    if (fits) content.insert(content.end(), bytes.begin(), bytes.end());
    wipe(bytes);  // it may be a password
    if (!fits) return tl::unexpected(Failure::access_denied());
    return (*part)->type;
  }

  const X11Connection& x_;
  const std::size_t longest_;
  const Instant end_;
  const xcb_window_t window_;
  const xcb_atom_t property_;
};

}  // namespace

Result<SecretBytes> paste_selection(const std::string& display, std::string_view form, std::size_t longest,
                                    Duration limit) {
  const Instant end = SteadyClock::now() + limit;
  const auto x = X11Connection::open(display);
  if (!x) return tl::unexpected(x.error());
  Paste paste(**x, longest, end);
  if (form != "UTF8_STRING" && !paste.is_offered(form)) return tl::unexpected(Failure::not_found());
  return paste.get(form);
}

}  // namespace zelto::platform
