#include "platform/linux/x11_typist.hpp"

#include <algorithm>
#include <set>
#include <thread>

#include "base/secret.hpp"
#include "base/text.hpp"
#include "platform/linux/x11_borrowed_keys.hpp"

namespace zelto::platform {
namespace {

/// People type passwords too.
using Characters = std::vector<char32_t, WipingAllocator<char32_t>>;

/// What programs get that do not tell how far they have read.
constexpr Duration time_to_read = std::chrono::milliseconds(45);

/// A text is typed to its end, if need be too fast for a program that hangs: the viewer waits for it.
constexpr Duration patience = std::chrono::milliseconds(1500);
constexpr Duration patience_at_the_end = std::chrono::milliseconds(500);

/// The characters that keys give: every line end is the one of the Enter key.
Characters keys_of(std::string_view text) {
  Characters characters;
  characters.reserve(text.size());
  char32_t previous = 0;
  while (!text.empty()) {
    const char32_t character = take_character(text);
    const bool ends_line_twice = previous == U'\r' && character == U'\n';
    if (!ends_line_twice) characters.push_back(character == U'\n' ? U'\r' : character);
    previous = character;
  }
  return characters;
}

}  // namespace

/// What is done to a keyboard for one text, and undone after it: modifiers that somebody holds or locked would turn
/// letters into others, or into commands.
class X11Typist::Hands {
public:
  /// Only the keys in `own` are pressed again: whoever holds others may let go of them during the text, and they would
  /// stay down for ever.
  Hands(const X11Keyboard& keyboard, const std::set<xcb_keycode_t>& own) : keyboard_(keyboard) {
    for (const xcb_keycode_t key : lift_modifiers()) {
      if (own.contains(key) && !keyboard.is_lock(key)) lifted_.push_back(key);
    }
  }
  ~Hands() {
    hold(0);
    keyboard_.set_locks(unlocked_, true);
    for (const xcb_keycode_t key : lifted_) keyboard_.send_key(key, true);
  }
  Hands(const Hands&) = delete;
  Hands& operator=(const Hands&) = delete;

  bool press(const KeyChord& chord) {
    // Somebody may have pressed some since, or let go of those that are held here.
    if (keyboard_.pressed_modifiers() != chord.modifiers) {
      hold(0);
      lift_modifiers();
    }
    const std::uint8_t in_the_way = keyboard_.locked_modifiers() & chord.heeds;
    unlocked_ |= in_the_way;
    return keyboard_.set_locks(in_the_way, false) && hold(chord.modifiers) && keyboard_.strike_key(chord.key);
  }

private:
  std::vector<xcb_keycode_t> lift_modifiers() const {
    const auto keys = keyboard_.held_modifiers().value_or(std::vector<xcb_keycode_t>());
    for (const xcb_keycode_t key : keys) keyboard_.send_key(key, false);
    return keys;
  }

  /// Lets go before it presses: with AltGr down, some layouts give Shift another meaning.
  bool hold(std::uint8_t modifiers) {
    if (modifiers == held_modifiers_) return true;
    bool all_taken = true;
    for (; !held_.empty(); held_.pop_back()) all_taken &= keyboard_.send_key(held_.back(), false).has_value();
    held_modifiers_ = modifiers;
    for (unsigned bit = 1; bit <= 0x80; bit <<= 1) {
      if ((modifiers & bit) == 0) continue;
      const auto key = keyboard_.key_of_modifier(static_cast<std::uint8_t>(bit));
      all_taken &= key && keyboard_.send_key(*key, true);
      if (key) held_.push_back(*key);
    }
    return all_taken;
  }

  const X11Keyboard& keyboard_;
  std::vector<xcb_keycode_t> lifted_;
  std::vector<xcb_keycode_t> held_;  // for these modifiers
  std::uint8_t held_modifiers_ = 0;
  std::uint8_t unlocked_ = 0;
};

X11Typist::~X11Typist() {
  give_keys_back();
}

InputSink::Typed X11Typist::type_text(const std::string& desktop, std::string_view text,
                                      const std::set<xcb_keycode_t>& held, const std::function<bool()>& may_go_on) {
  const std::lock_guard lock(mutex_);
  if (!sit_down_at(desktop)) return InputSink::Typed::refused;
  patience_ends_ = SteadyClock::now() + patience;
  const Characters characters = keys_of(text);
  Hands hands(*keyboard_, held);
  for (std::span rest(characters); !rest.empty(); rest = rest.subspan(1)) {
    if (!may_go_on()) return InputSink::Typed::stopped;
    if (xkb_utf32_to_keysym(rest.front()) == XKB_KEY_NoSymbol) continue;
    // Somebody may choose another layout meanwhile, which takes the borrowed keys back.
    if (!keyboard_->update()) return InputSink::Typed::refused;
    std::erase_if(borrowed_, [&](const KeySymbols& key) { return !keyboard_->has_symbols(key); });
    if (!keyboard_->chord_for(rest.front()) && !borrow_keys_for(rest)) return InputSink::Typed::refused;
    const auto chord = keyboard_->chord_for(rest.front());
    if (!chord || !hands.press(*chord)) return InputSink::Typed::refused;
    last_pressed_ = SteadyClock::now();
  }
  return InputSink::Typed::all;
}

bool X11Typist::sit_down_at(const std::string& desktop) {
  if (desktop != desktop_) {
    give_keys_back();
    keyboard_ = nullptr;
    desktop_ = desktop;
  }
  if (keyboard_ && !keyboard_->update()) keyboard_ = nullptr;
  if (!keyboard_) {
    reader_ = nullptr;
    auto opened = X11Keyboard::open(desktop);
    if (!opened) return false;
    keyboard_ = std::move(*opened);
    // Those of an engine that ended without giving them back count as ours from now on.
    for (const KeySymbols& noted : noted_borrowed_keys(keyboard_->connection())) {
      if (!is_borrowed(noted.key) && keyboard_->has_symbols(noted)) borrowed_.push_back(noted);
    }
  }
  return true;
}

void X11Typist::give_keys_back() {
  if (!keyboard_ || borrowed_.empty() || !keyboard_->update()) return;
  patience_ends_ = SteadyClock::now() + patience_at_the_end;
  wait_until_read();
  std::vector<KeySymbols> emptied;
  for (const KeySymbols& key : borrowed_) {
    if (keyboard_->has_symbols(key)) emptied.push_back({key.key});
  }
  if (keyboard_->set_symbols(std::move(emptied))) note_borrowed_keys(keyboard_->connection(), {});
  borrowed_.clear();
}

bool X11Typist::is_borrowed(xcb_keycode_t key) const {
  return std::ranges::find(borrowed_, key, &KeySymbols::key) != borrowed_.end();
}

bool X11Typist::borrow_keys_for(std::span<const char32_t> text) {
  std::vector<KeySymbols> keys = borrowed_;
  for (const xcb_keycode_t key : keyboard_->unused_keys()) keys.push_back({key});

  std::set<xkb_keysym_t> wanted;
  std::vector<xkb_keysym_t> missing;
  for (const char32_t character : text) {
    if (wanted.size() == 2 * keys.size()) break;
    const xkb_keysym_t symbol = xkb_utf32_to_keysym(character);
    const auto chord = keyboard_->chord_for(character);
    if (symbol == XKB_KEY_NoSymbol || (chord && !is_borrowed(chord->key)) || !wanted.insert(symbol).second) continue;
    if (!chord) missing.push_back(symbol);
  }

  // Free places first, and neighbours in the text on the same level, so that Shift seldom changes.
  std::vector<xkb_keysym_t*> places;
  for (const bool is_free : {true, false}) {
    for (xkb_keysym_t KeySymbols::* const level : {&KeySymbols::plain, &KeySymbols::shifted}) {
      for (KeySymbols& key : keys) {
        xkb_keysym_t& symbol = key.*level;
        if (!wanted.contains(symbol) && (symbol == XKB_KEY_NoSymbol) == is_free) places.push_back(&symbol);
      }
    }
  }
  if (missing.empty() || places.size() < missing.size()) return false;
  if (*places[missing.size() - 1] != XKB_KEY_NoSymbol) wait_until_read();
  for (std::size_t i = 0; i < missing.size(); ++i) *places[i] = missing[i];

  std::erase_if(keys,
                [](const KeySymbols& key) { return key.plain == XKB_KEY_NoSymbol && key.shifted == XKB_KEY_NoSymbol; });
  // What they carry now is noted, too: this process may end before the next step.
  std::vector<KeySymbols> noted = borrowed_;
  noted.insert(noted.end(), keys.begin(), keys.end());
  note_borrowed_keys(keyboard_->connection(), noted);
  if (!keyboard_->set_symbols(keys)) return false;
  borrowed_ = std::move(keys);
  return keyboard_->update().has_value();
}

void X11Typist::wait_until_read() {
  const Duration left = patience_ends_ - SteadyClock::now();
  if (left <= Duration(0)) return;
  if (!reader_) reader_ = X11FocusedProgram::open(desktop_);
  if (reader_ && reader_->has_read_everything(left)) return;
  std::this_thread::sleep_until(std::min(last_pressed_ + time_to_read, patience_ends_));
}

}  // namespace zelto::platform
