#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.hpp"
#include "platform/input_sink.hpp"
#include "platform/linux/x11_focused_program.hpp"
#include "platform/linux/x11_keyboard.hpp"

namespace zelto::platform {

/// Types texts. Characters that the layout lacks are put on keys that it leaves unused. They stay there for the next
/// text, since each change makes every program read the layout again, and go when the typist goes.
class X11Typist {
public:
  X11Typist() = default;
  ~X11Typist();
  X11Typist(const X11Typist&) = delete;
  X11Typist& operator=(const X11Typist&) = delete;

  /// `held` are the keys that the typing session holds down. They are up during the text.
  InputSink::Typed type_text(const std::string& desktop, std::string_view text, const std::set<xcb_keycode_t>& held,
                             const std::function<bool()>& may_go_on);

private:
  class Hands;

  bool sit_down_at(const std::string& desktop);
  void give_keys_back();
  bool is_borrowed(xcb_keycode_t key) const;

  /// Puts the next characters of a text on borrowed keys, as many as there is room for.
  bool borrow_keys_for(std::span<const char32_t> text);

  /// Programs look up what a key means some time after it was pressed: until then its symbols must stay.
  void wait_until_read();

  std::mutex mutex_;
  std::string desktop_;
  std::unique_ptr<X11Keyboard> keyboard_;
  std::vector<KeySymbols> borrowed_;
  std::unique_ptr<X11FocusedProgram> reader_;
  Instant patience_ends_{};
  Instant last_pressed_{};
};

}  // namespace zelto::platform
