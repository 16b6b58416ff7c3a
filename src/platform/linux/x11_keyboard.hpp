#pragma once

#include <xkbcommon/xkbcommon.h>

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/clock.hpp"
#include "platform/linux/x11_devices.hpp"
#include "platform/linux/x11_keymap.hpp"

namespace zelto::platform {

/// How a character is typed: a key, and the modifiers (as bits of an X key state) that go with it.
struct KeyChord {
  xcb_keycode_t key;
  std::uint8_t modifiers;
  std::uint8_t heeds;  // the modifiers that change what the key gives
};

/// What one key is to give without and with Shift.
struct KeySymbols {
  xcb_keycode_t key;
  xkb_keysym_t plain = XKB_KEY_NoSymbol;
  xkb_keysym_t shifted = XKB_KEY_NoSymbol;
};

/// The keyboard of an X server: its keys, its present layout, and hands on it. It has a connection of its own, which
/// hears of new layouts.
class X11Keyboard {
public:
  static Result<std::unique_ptr<X11Keyboard>> open(const std::string& display,
                                                   const std::optional<std::filesystem::path>& authority = {});

  const X11Connection& connection() const { return *x_; }

  /// Looks at the locks, and fetches the layout again when it changed.
  Result<void> update();

  /// By a name such as "AC01": the first key of the row that begins with A on many keyboards.
  std::optional<xcb_keycode_t> key_named(const char* name) const;

  std::optional<KeyChord> chord_for(char32_t character) const;

  /// Keys that give nothing in this layout.
  const std::vector<xcb_keycode_t>& unused_keys() const { return unused_; }

  bool has_symbols(const KeySymbols& key) const;

  /// Changes some keys, in one step for everybody who watches the layout.
  Result<void> set_symbols(std::vector<KeySymbols> keys);

  /// Presses or releases a key or button, named by the event that lets go of it.
  Result<void> send(std::uint8_t release, std::uint8_t number, bool down) const;
  Result<void> send_key(xcb_keycode_t key, bool down) const { return send(XCB_KEY_RELEASE, key, down); }

  struct Repetition {
    Duration delay;
    Duration interval;
  };

  /// Presses it, or once more when it is down and to be repeated. The server does not repeat it: that would go on when
  /// nobody is left to let go. Tells how it would have, and nothing for a key that is not repeated.
  Result<std::optional<Repetition>> press_key(xcb_keycode_t key, bool once_more = false) const;

  /// Presses and releases it.
  Result<void> strike_key(xcb_keycode_t key) const;

  /// The keys that are down and modify others. Caps Lock does, too, for as long as somebody presses it.
  Result<std::vector<xcb_keycode_t>> held_modifiers() const;

  /// Whether it is Caps Lock: pressed again, it would switch back.
  bool is_lock(xcb_keycode_t key) const;

  /// A key that adds these modifiers while it is down.
  std::optional<xcb_keycode_t> key_of_modifier(std::uint8_t modifier) const;

  /// Those whose keys are down, as of the last update.
  std::uint8_t pressed_modifiers() const { return pressed_; }

  /// Caps Lock and its like, as of the last update.
  std::uint8_t locked_modifiers() const { return locked_; }
  Result<void> set_locks(std::uint8_t modifiers, bool locked) const;

private:
  explicit X11Keyboard(std::shared_ptr<X11Connection> x) : x_(std::move(x)) {}
  Result<void> prepare();
  Result<void> read_keymap();
  void index_layout();
  void index_characters(xcb_keycode_t key, const std::vector<X11Keymap::Level>& levels);

  std::shared_ptr<X11Connection> x_;
  X11Keymap keymap_;
  std::vector<xcb_input_device_id_t> repeating_;  // where the server decides whether to repeat what is sent
  std::uint8_t group_ = 0;                        // which of the keyboard's layouts is on
  std::uint8_t pressed_ = 0;
  std::uint8_t locked_ = 0;
  std::map<char32_t, KeyChord> chords_;
  std::vector<xcb_keycode_t> unused_;
  std::map<std::uint8_t, xcb_keycode_t> modifier_keys_;
};

}  // namespace zelto::platform
