#include "platform/linux/x11_focused_program.hpp"

#include <poll.h>

#include <algorithm>
#include <span>

namespace zelto::platform {

std::unique_ptr<X11FocusedProgram> X11FocusedProgram::open(const std::string& display) {
  auto x = X11Connection::open(display);
  if (!x) return nullptr;
  std::unique_ptr<X11FocusedProgram> program(new X11FocusedProgram(std::move(*x)));
  program->protocols_ = program->x_->atom("WM_PROTOCOLS");
  program->ping_ = program->x_->atom("_NET_WM_PING");
  // Answers go to whoever hears of the windows on the root window. Qt sends them to whoever hears of that one itself.
  const std::uint32_t events = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  xcb_change_window_attributes(*program->x_, program->x_->root(), XCB_CW_EVENT_MASK, &events);
  return program;
}

bool X11FocusedProgram::answers(xcb_window_t window) const {
  const auto reply =
      x_->reply(xcb_get_property_reply, xcb_get_property(*x_, 0, window, protocols_, XCB_ATOM_ATOM, 0, 32));
  if (!reply || (*reply)->format != 32) return false;
  const std::span known(static_cast<const xcb_atom_t*>(xcb_get_property_value(reply->get())), (*reply)->value_len);
  return std::ranges::find(known, ping_) != known.end();
}

std::optional<xcb_window_t> X11FocusedProgram::window_that_answers() const {
  const auto focus = x_->reply(xcb_get_input_focus_reply, xcb_get_input_focus(*x_));
  if (!focus) return std::nullopt;
  xcb_window_t window = (*focus)->focus;
  while (window != x_->root() && window > XCB_INPUT_FOCUS_POINTER_ROOT) {
    if (answers(window)) return window;
    const auto tree = x_->reply(xcb_query_tree_reply, xcb_query_tree(*x_, window));
    if (!tree) return std::nullopt;
    window = (*tree)->parent;
  }
  return std::nullopt;
}

bool X11FocusedProgram::has_read_everything(Duration limit) {
  const Instant end = SteadyClock::now() + limit;
  const auto window = window_that_answers();
  if (!window) return false;
  xcb_client_message_event_t question{};
  question.response_type = XCB_CLIENT_MESSAGE;
  question.format = 32;
  question.window = *window;
  question.type = protocols_;
  question.data.data32[0] = ping_;
  question.data.data32[1] = ++questions_;  // comes back with the answer
  question.data.data32[2] = *window;
  xcb_send_event(*x_, 0, *window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&question));
  xcb_flush(*x_);
  while (x_->is_alive()) {
    while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x_)}) {
      const auto& answer = reinterpret_cast<const xcb_client_message_event_t&>(*event);
      if ((answer.response_type & 0x7f) == XCB_CLIENT_MESSAGE && answer.type == protocols_ &&
          answer.data.data32[0] == ping_ && answer.data.data32[1] == questions_) {
        return true;
      }
    }
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - SteadyClock::now());
    if (left.count() <= 0) return false;
    pollfd wanted{xcb_get_file_descriptor(*x_), POLLIN, 0};
    poll(&wanted, 1, static_cast<int>(left.count()));
  }
  return false;
}

}  // namespace zelto::platform
