#include "platform/linux/x11_keyboard.hpp"

#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>
#include <bit>
#include <cerrno>

#include "base/bytes.hpp"
#include "platform/linux/xcb_xkb.hpp"

namespace zelto::platform {
namespace {

constexpr std::uint8_t lock_modifier = XCB_MOD_MASK_LOCK;
constexpr std::uint8_t two_level_type = 1;  // the same on every keyboard

bool is_caps_lock(xkb_keysym_t symbol) {
  return symbol == XKB_KEY_Caps_Lock || symbol == XKB_KEY_Shift_Lock;
}

bool is_modifier(xkb_keysym_t symbol) {
  return (symbol >= XKB_KEY_Shift_L && symbol <= XKB_KEY_Hyper_R && !is_caps_lock(symbol)) ||
         symbol == XKB_KEY_Mode_switch || symbol == XKB_KEY_ISO_Level3_Shift || symbol == XKB_KEY_ISO_Level5_Shift;
}

/// What a key press of this symbol types. The keypad is left out: what it gives depends on Num Lock.
char32_t character_of(xkb_keysym_t symbol) {
  if (symbol >= XKB_KEY_KP_Space && symbol <= XKB_KEY_KP_Equal) return 0;
  return xkb_keysym_to_utf32(symbol);
}

}  // namespace

Result<std::unique_ptr<X11Keyboard>> X11Keyboard::open(const std::string& display,
                                                       const std::optional<std::filesystem::path>& authority) {
  auto x = X11Connection::open(display, authority);
  if (!x) return tl::unexpected(x.error());
  if (!(*x)->has_input_test()) return tl::unexpected(Failure::not_found());
  std::unique_ptr<X11Keyboard> keyboard(new X11Keyboard(std::move(*x)));
  if (const auto prepared = keyboard->prepare(); !prepared) return tl::unexpected(prepared.error());
  return keyboard;
}

Result<void> X11Keyboard::prepare() {
  const auto extension = x_->reply(xcb_xkb_use_extension_reply, xcb_xkb_use_extension(*x_, 1, 0));
  if (!extension || (*extension)->supported == 0) return tl::unexpected(Failure::not_found());
  const auto devices = x11_devices(*x_).value_or(std::vector<X11Device>());
  const auto keyboard = std::ranges::find_if(
      devices, [](const X11Device& device) { return device.is_keyboard && device.is_for_programs; });
  if (keyboard != devices.end()) repeating_ = {keyboard->id, keyboard->master};
  constexpr std::uint16_t events = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
  constexpr std::uint16_t parts = XCB_XKB_MAP_PART_KEY_TYPES | XCB_XKB_MAP_PART_KEY_SYMS |
                                  XCB_XKB_MAP_PART_MODIFIER_MAP | XCB_XKB_MAP_PART_VIRTUAL_MODS |
                                  XCB_XKB_MAP_PART_VIRTUAL_MOD_MAP;
  const auto selected =
      x_->check(xcb_xkb_select_events_checked(*x_, XCB_XKB_ID_USE_CORE_KBD, events, 0, events, parts, parts, nullptr));
  return selected ? update() : selected;
}

Result<void> X11Keyboard::update() {
  const auto state = x_->reply(xcb_xkb_get_state_reply, xcb_xkb_get_state(*x_, XCB_XKB_ID_USE_CORE_KBD));
  if (!state) return tl::unexpected(state.error());
  pressed_ = (*state)->baseMods;
  locked_ = (*state)->lockedMods;
  const bool has_new_group = std::exchange(group_, (*state)->group) != group_;
  bool has_new_keymap = keymap_.keys.empty();
  while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x_)}) {
    has_new_keymap |= event->response_type != XCB_SELECTION_CLEAR;  // somebody else pressed the same key
  }
  if (has_new_keymap) return read_keymap();
  if (has_new_group) index_layout();
  return {};
}

Result<void> X11Keyboard::read_keymap() {
  keymap_ = {};
  auto keymap = read_x11_keymap(*x_);
  if (!keymap) return tl::unexpected(keymap.error());
  keymap_ = *std::move(keymap);
  index_layout();
  return {};
}

void X11Keyboard::index_layout() {
  chords_.clear();
  unused_.clear();
  modifier_keys_.clear();
  for (const auto& [key, meaning] : keymap_.keys) {
    if (is_modifier(meaning.symbol())) modifier_keys_.try_emplace(meaning.adds, key);
  }
  for (const auto& [key, meaning] : keymap_.keys) {
    if (meaning.layouts.empty()) {
      unused_.push_back(key);
    } else {
      index_characters(key, meaning.layouts[group_ % meaning.layouts.size()]);
    }
  }
}

void X11Keyboard::index_characters(xcb_keycode_t key, const std::vector<X11Keymap::Level>& levels) {
  std::uint8_t heeds = lock_modifier;  // where the key does not, programs do: they make its letters large
  std::vector<std::pair<char32_t, std::uint8_t>> characters;
  for (const auto& [symbol, ways] : levels) {
    std::optional<std::uint8_t> easiest;
    for (const std::uint8_t modifiers : ways) {
      heeds |= modifiers;
      bool can_be_held = (modifiers & lock_modifier) == 0;
      for (unsigned bit = 1; bit <= 0x80; bit <<= 1) {
        if ((modifiers & bit) != 0) can_be_held &= modifier_keys_.contains(static_cast<std::uint8_t>(bit));
      }
      if (can_be_held && (!easiest || std::popcount(modifiers) < std::popcount(*easiest))) easiest = modifiers;
    }
    const char32_t character = character_of(symbol);
    if (character != 0 && easiest) characters.emplace_back(character, *easiest);
  }
  for (const auto& [character, modifiers] : characters) {
    const auto [known, is_new] = chords_.try_emplace(character, KeyChord{key, modifiers, heeds});
    if (!is_new && std::popcount(modifiers) < std::popcount(known->second.modifiers)) {
      known->second = {key, modifiers, heeds};
    }
  }
}

std::optional<xcb_keycode_t> X11Keyboard::key_named(const char* name) const {
  const auto found = keymap_.names.find(std::string_view(name));
  return found == keymap_.names.end() ? std::nullopt : std::optional(found->second);
}

std::optional<KeyChord> X11Keyboard::chord_for(char32_t character) const {
  const auto found = chords_.find(character);
  return found == chords_.end() ? std::nullopt : std::optional(found->second);
}

bool X11Keyboard::has_symbols(const KeySymbols& key) const {
  const auto found = keymap_.keys.find(key.key);
  return found != keymap_.keys.end() && found->second.layouts.size() == 1 && found->second.symbol() == key.plain &&
         found->second.symbol(1) == key.shifted;
}

Result<void> X11Keyboard::set_symbols(std::vector<KeySymbols> keys) {
  if (keys.empty()) return {};
  std::ranges::sort(keys, {}, &KeySymbols::key);
  const xcb_keycode_t first = keys.front().key;
  const auto count = static_cast<std::uint8_t>(keys.back().key - first + 1);
  const auto map =
      x_->reply(xcb_xkb_get_map_reply, xcb_xkb_get_map(*x_, XCB_XKB_ID_USE_CORE_KBD, 0, XCB_XKB_MAP_PART_KEY_SYMS, 0, 0,
                                                       first, count, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  if (!map) return tl::unexpected(map.error());
  // One request covers a row of keys. Those between the changed ones are sent back as they are.
  const auto* const reply = reinterpret_cast<const std::uint8_t*>(map->get());
  const auto* const present = static_cast<const std::uint8_t*>(xcb_xkb_get_map_map(map->get()));
  ByteReader rest({present, reply + 32 + std::size_t{4} * (*map)->length});
  Bytes changed;
  ByteWriter out(changed);
  std::size_t symbols = 0;
  auto wanted = keys.begin();
  for (unsigned key = first; key < unsigned{first} + count; ++key) {
    const auto types = rest.take(6);
    const auto size = rest.u16_little();
    const auto values = rest.take(std::size_t{4} * size.value_or(0));
    if (!types || !size || !values) return tl::unexpected(Failure::system_call(EPROTO));
    if (key != wanted->key) {
      // Some layouts give a key more symbols than it has levels. The server does not take those back.
      std::size_t levels = 0;
      for (const auto& layout : keymap_.keys[static_cast<xcb_keycode_t>(key)].layouts) {
        levels = std::max(levels, layout.size());
      }
      const std::size_t width = (*types)[5], kept = std::min(width, levels), layouts = width > 0 ? *size / width : 0;
      out.bytes(types->first(5)).u8(static_cast<std::uint8_t>(kept));
      out.u16_little(static_cast<std::uint16_t>(kept * layouts));
      for (std::size_t i = 0; i < layouts; ++i) out.bytes(values->subspan(4 * width * i, 4 * kept));
      symbols += kept * layouts;
      continue;
    }
    const bool is_empty = wanted->plain == XKB_KEY_NoSymbol && wanted->shifted == XKB_KEY_NoSymbol;
    const std::uint8_t levels = is_empty ? 0 : 2;
    out.u8(two_level_type).u8(0).u8(0).u8(0).u8(is_empty ? 0 : 1).u8(levels).u16_little(levels);
    if (!is_empty) out.u32_little(wanted->plain).u32_little(wanted->shifted);
    symbols += levels;
    ++wanted;
  }
  return x_->check(xcb_xkb_set_map_checked(
      *x_, XCB_XKB_ID_USE_CORE_KBD, XCB_XKB_MAP_PART_KEY_SYMS, 0, (*map)->minKeyCode, (*map)->maxKeyCode, 0, 0, first,
      count, static_cast<std::uint16_t>(symbols), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, changed.data()));
}

Result<void> X11Keyboard::send(std::uint8_t release, std::uint8_t number, bool down) const {
  if (down) mark_press(*x_, release, number);
  const auto event = static_cast<std::uint8_t>(down ? release - 1 : release);  // the press has the number before
  return x_->check(xcb_test_fake_input_checked(*x_, event, number, 0, XCB_NONE, 0, 0, 0));
}

Result<std::optional<X11Keyboard::Repetition>> X11Keyboard::press_key(xcb_keycode_t key, bool once_more) const {
  if (!once_more) mark_press(*x_, XCB_KEY_RELEASE, key);
  const auto controls = repeating_.empty()
                            ? tl::unexpected(Failure::not_found())
                            : x_->reply(xcb_xkb_get_controls_reply, xcb_xkb_get_controls(*x_, repeating_.front()));
  const bool is_repeated = controls && ((*controls)->enabledControls & XCB_XKB_BOOL_CTRL_REPEAT_KEYS) != 0 &&
                           bits_of((*controls)->perKeyRepeat)[key];
  const auto let_server_repeat = [&](std::uint32_t allowed) {
    for (const xcb_input_device_id_t device : repeating_) {
      xcb_xkb_set_controls(*x_, device, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, XCB_XKB_BOOL_CTRL_REPEAT_KEYS, allowed,
                           XCB_XKB_CONTROL_CONTROLS_ENABLED, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                           (*controls)->perKeyRepeat);
    }
  };
  // It decides at the press, so nobody else notices. All of this goes out at once.
  if (is_repeated) let_server_repeat(0);
  if (once_more) xcb_test_fake_input(*x_, XCB_KEY_RELEASE, key, 0, XCB_NONE, 0, 0, 0);
  const auto press = xcb_test_fake_input_checked(*x_, XCB_KEY_PRESS, key, 0, XCB_NONE, 0, 0, 0);
  if (is_repeated) let_server_repeat(XCB_XKB_BOOL_CTRL_REPEAT_KEYS);
  if (const auto pressed = x_->check(press); !pressed) return tl::unexpected(pressed.error());
  if (!is_repeated) return std::nullopt;
  return Repetition{std::chrono::milliseconds((*controls)->repeatDelay),
                    std::chrono::milliseconds((*controls)->repeatInterval)};
}

Result<void> X11Keyboard::strike_key(xcb_keycode_t key) const {
  xcb_test_fake_input(*x_, XCB_KEY_RELEASE, key, 0, XCB_NONE, 0, 0, 0);  // somebody may hold it
  xcb_test_fake_input(*x_, XCB_KEY_PRESS, key, 0, XCB_NONE, 0, 0, 0);
  return send_key(key, false);
}

Result<std::vector<xcb_keycode_t>> X11Keyboard::held_modifiers() const {
  const auto state = x_->reply(xcb_query_keymap_reply, xcb_query_keymap(*x_));
  if (!state) return tl::unexpected(state.error());
  std::vector<xcb_keycode_t> held;
  const auto down = bits_of((*state)->keys);
  for (const auto& [key, meaning] : keymap_.keys) {
    if (down[key] && (is_modifier(meaning.symbol()) || is_caps_lock(meaning.symbol()))) held.push_back(key);
  }
  return held;
}

bool X11Keyboard::is_lock(xcb_keycode_t key) const {
  const auto found = keymap_.keys.find(key);
  return found != keymap_.keys.end() && is_caps_lock(found->second.symbol());
}

std::optional<xcb_keycode_t> X11Keyboard::key_of_modifier(std::uint8_t modifier) const {
  const auto found = modifier_keys_.find(modifier);
  return found == modifier_keys_.end() ? std::nullopt : std::optional(found->second);
}

Result<void> X11Keyboard::set_locks(std::uint8_t modifiers, bool locked) const {
  if (modifiers == 0) return {};
  return x_->check(
      xcb_xkb_latch_lock_state_checked(*x_, XCB_XKB_ID_USE_CORE_KBD, modifiers, locked ? modifiers : 0, 0, 0, 0, 0, 0));
}

}  // namespace zelto::platform
