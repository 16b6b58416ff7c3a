#include "platform/linux/x11_borrowed_keys.hpp"

#include <cstdint>
#include <span>

namespace zelto::platform {
namespace {

constexpr const char* property = "_ZELTO_BORROWED_KEYS";
constexpr std::uint32_t numbers_for_a_key = 3;
constexpr std::uint32_t most_entries = 2 * 248;

}  // namespace

std::vector<KeySymbols> noted_borrowed_keys(const X11Connection& x) {
  const auto note = x.reply(
      xcb_get_property_reply,
      xcb_get_property(x, 0, x.root(), x.atom(property), XCB_ATOM_CARDINAL, 0, numbers_for_a_key * most_entries));
  if (!note || (*note)->format != 32) return {};
  const std::span numbers(static_cast<const std::uint32_t*>(xcb_get_property_value(note->get())), (*note)->value_len);
  std::vector<KeySymbols> keys;
  for (std::size_t i = 0; i + numbers_for_a_key <= numbers.size(); i += numbers_for_a_key) {
    if (numbers[i] < 8 || numbers[i] > 255) continue;
    keys.push_back({static_cast<xcb_keycode_t>(numbers[i]), numbers[i + 1], numbers[i + 2]});
  }
  return keys;
}

void note_borrowed_keys(const X11Connection& x, const std::vector<KeySymbols>& keys) {
  if (keys.empty()) {
    x.check(xcb_delete_property_checked(x, x.root(), x.atom(property)));
    return;
  }
  std::vector<std::uint32_t> numbers;
  for (const KeySymbols& key : keys) numbers.insert(numbers.end(), {key.key, key.plain, key.shifted});
  x.check(xcb_change_property_checked(x, XCB_PROP_MODE_REPLACE, x.root(), x.atom(property), XCB_ATOM_CARDINAL, 32,
                                      static_cast<std::uint32_t>(numbers.size()), numbers.data()));
}

}  // namespace zelto::platform
