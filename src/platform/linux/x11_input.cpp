#include "platform/linux/x11_input.hpp"

#include <xcb/xtest.h>

#include <cstdlib>

#include "platform/linux/x11_key_names.hpp"

namespace zelto::platform {

X11Input::~X11Input() {
  let_go();
}

X11Keyboard* X11Input::keyboard(bool lets_go) {
  const std::string desktop = desktops_->thread_desktop();
  const bool is_held_there = lets_go && desktop == desktop_ && !down_.empty();
  if (!is_held_there && !desktops_->check_active(desktop)) return nullptr;
  if (desktop != desktop_) {
    let_go();
    keyboard_ = nullptr;
    desktop_ = desktop;
  }
  // A connection that ended shows it at the next question only, and the event would be lost.
  if (keyboard_ && !keyboard_->update()) keyboard_ = nullptr;
  if (!keyboard_) {
    auto opened = X11Keyboard::open(desktop);
    if (!opened) forget_presses();  // with the server went what was down there
    if (!opened || (*opened)->connection().belongs_to_wayland()) return nullptr;
    keyboard_ = std::move(*opened);
  }
  return keyboard_.get();
}

void X11Input::let_go() {
  if (down_.empty()) return;
  if (!keyboard_ || !keyboard_->update()) {
    auto opened = X11Keyboard::open(desktop_);
    if (!opened) return forget_presses();
    keyboard_ = std::move(*opened);
  }
  for (const Press& press : std::set(down_)) release(press);
  forget_presses();
}

void X11Input::forget_presses() {
  const std::lock_guard lock(held_by_all_->mutex);
  for (const auto& [event, number] : std::exchange(down_, {})) {
    held_by_all_->presses.extract({desktop_, event, number});
  }
}

bool X11Input::push(Press press) {
  const auto& [event, number] = press;
  const std::lock_guard lock(held_by_all_->mutex);
  const bool is_taken =
      event == XCB_KEY_RELEASE ? repeat_.press(keyboard_, number) : keyboard_->send(event, number, true).has_value();
  if (is_taken && down_.insert(press).second) held_by_all_->presses.emplace(desktop_, event, number);
  return is_taken;
}

bool X11Input::release(Press press) {
  const auto& [event, number] = press;
  if (event == XCB_KEY_RELEASE) repeat_.stop(number);
  const std::lock_guard lock(held_by_all_->mutex);
  const bool is_held_by_others = held_by_all_->presses.count({desktop_, event, number}) > down_.count(press);
  if (!is_held_by_others && !keyboard_->send(event, number, false)) return false;
  if (down_.erase(press) > 0) held_by_all_->presses.extract({desktop_, event, number});
  return true;
}

bool X11Input::send_key(KeyPlace key, bool down) {
  const char* const name = x11_key_name(key);
  X11Keyboard* const keyboard = name != nullptr ? this->keyboard(!down) : nullptr;
  const auto code = keyboard != nullptr ? keyboard->key_named(name) : std::nullopt;
  if (!code) return !down && down_.empty();
  return down ? push({XCB_KEY_RELEASE, *code}) : release({XCB_KEY_RELEASE, *code});
}

KeyPlace X11Input::place_of_virtual_key(std::uint8_t virtual_key) {
  const KeyPlace place = platform::place_of_virtual_key(virtual_key);
  const char* const name = x11_key_name(place);
  if (name == nullptr) return {};
  X11Keyboard* const keyboard = this->keyboard(true);  // it may be one to let go
  return keyboard == nullptr || keyboard->key_named(name) ? place : KeyPlace{};
}

bool X11Input::move_pointer(std::uint16_t x, std::uint16_t y) {
  X11Keyboard* const keyboard = this->keyboard();
  if (keyboard == nullptr) return false;
  const X11Connection& server = keyboard->connection();
  const auto root = server.reply(xcb_get_geometry_reply, xcb_get_geometry(server, server.root()));
  if (!root) return false;
  // Rounding up undoes exactly the rounding down that made the position out of a pixel.
  const auto pixel = [](std::uint32_t position, std::uint32_t size) {
    return static_cast<std::int16_t>((position * (size - 1) + 65534) / 65535);
  };
  return server
      .check(xcb_test_fake_input_checked(server, XCB_MOTION_NOTIFY, 0, 0, server.root(), pixel(x, (*root)->width),
                                         pixel(y, (*root)->height), 0))
      .has_value();
}

bool X11Input::send_button(MouseButton button, bool down) {
  constexpr std::array<std::uint8_t, 5> numbers = {1, 2, 3, 8, 9};
  const Press press{XCB_BUTTON_RELEASE, numbers[static_cast<std::size_t>(button)]};
  if (keyboard(!down) == nullptr) return !down && down_.empty();  // where nothing is down, nothing has to be released
  return down ? push(press) : release(press);
}

bool X11Input::turn_wheel(WheelAxis axis, int amount) {
  int& rest = rest_of_notch_[static_cast<std::size_t>(axis)];
  rest += amount;
  constexpr int notch = 120;
  const std::uint8_t forward = axis == WheelAxis::vertical ? 4 : 7;
  const std::uint8_t backward = axis == WheelAxis::vertical ? 5 : 6;
  for (; std::abs(rest) >= notch; rest -= rest > 0 ? notch : -notch) {
    const Press press{XCB_BUTTON_RELEASE, rest > 0 ? forward : backward};
    if (keyboard() != nullptr && push(press) && release(press)) continue;
    rest = 0;
    return false;
  }
  return true;
}

InputSink::Typed X11Input::type_text(std::string_view text, const std::function<bool()>& may_go_on) {
  if (keyboard() == nullptr) return Typed::refused;
  std::set<xcb_keycode_t> held;
  for (const auto& [event, number] : down_) {
    if (event != XCB_KEY_RELEASE) continue;
    held.insert(number);
    repeat_.stop(number);
  }
  return typist_->type_text(desktop_, text, held, may_go_on);
}

}  // namespace zelto::platform
