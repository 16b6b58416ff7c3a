#include "platform/linux/x11_keymap.hpp"

#include <algorithm>
#include <array>
#include <bitset>
#include <string_view>

#include "base/bytes.hpp"

namespace zelto::platform {
namespace {

constexpr std::size_t name_size = 4;

/// For each level of a kind of keys, the modifiers that lead to it.
using Ways = std::vector<std::vector<std::uint8_t>>;

ByteReader lists_of(const auto& reply) {
  const auto* const begin = reinterpret_cast<const std::uint8_t*>(&reply);
  return ByteReader(BytesView(begin, 32 + std::size_t{4} * reply.length).subspan(sizeof(reply)));
}

std::optional<Ways> read_ways(ByteReader& in) {
  const auto kind = in.array<8>();
  if (!kind) return std::nullopt;
  const auto [mask, modifiers, virtual_low, virtual_high, levels, count, keeps_modifiers, unused] = *kind;
  Ways ways(levels);
  std::bitset<256> listed;
  for (unsigned i = 0; i < count; ++i) {
    const auto entry = in.array<8>();
    if (!entry) return std::nullopt;
    const auto [is_active, way, level, rest1, rest2, rest3, rest4, rest5] = *entry;
    if (level >= levels) return std::nullopt;
    if (is_active == 0 || listed[way]) continue;  // the first one counts
    ways[level].push_back(way);
    listed.set(way);
  }
  if (!listed[0] && levels > 0) ways[0].insert(ways[0].begin(), 0);
  if (keeps_modifiers != 0 && !in.take(std::size_t{4} * count)) return std::nullopt;
  return ways;
}

std::optional<X11Keymap::Key> read_key(ByteReader& in, const std::vector<Ways>& kinds) {
  const auto head = in.array<6>();
  const auto count = in.u16_little();
  const auto symbols = in.take(std::size_t{4} * count.value_or(0));
  if (!head || !count || !symbols) return std::nullopt;
  const unsigned layouts = (*head)[4] & 0x0f;
  const unsigned width = (*head)[5];
  if (layouts > 4 || layouts * width != *count) return std::nullopt;
  X11Keymap::Key key;
  for (unsigned layout = 0; layout < layouts; ++layout) {
    const unsigned kind = (*head)[layout];
    if (kind >= kinds.size()) return std::nullopt;
    ByteReader row(symbols->subspan(std::size_t{4} * layout * width, std::size_t{4} * width));
    auto& levels = key.layouts.emplace_back();
    for (const auto& ways : kinds[kind]) levels.push_back({row.u32_little().value_or(XKB_KEY_NoSymbol), ways});
  }
  return key;
}

/// What a key does when it is pressed without others.
std::optional<std::uint8_t> read_added_modifiers(ByteReader& in, std::uint8_t actions) {
  const auto all = in.take(std::size_t{8} * actions);
  if (!all) return std::nullopt;
  if (actions == 0) return 0;
  const std::uint8_t kind = (*all)[0];
  const bool is_modifier =
      kind == XCB_XKB_SA_TYPE_SET_MODS || kind == XCB_XKB_SA_TYPE_LATCH_MODS || kind == XCB_XKB_SA_TYPE_LOCK_MODS;
  return is_modifier ? (*all)[2] : 0;
}

std::optional<std::string> read_name(ByteReader& in) {
  const auto name = in.take(name_size);
  if (!name) return std::nullopt;
  return std::string(as_text(*name).substr(0, as_text(*name).find('\0')));
}

bool read_keys(const xcb_xkb_get_map_reply_t& reply, X11Keymap& keymap) {
  ByteReader in = lists_of(reply);
  std::vector<Ways> kinds;
  for (unsigned i = 0; i < reply.nTypes; ++i) {
    auto ways = read_ways(in);
    if (!ways) return false;
    kinds.push_back(*std::move(ways));
  }
  for (unsigned i = 0, code = reply.firstKeySym; i < reply.nKeySyms; ++i, ++code) {
    auto key = read_key(in, kinds);
    if (!key || code < 8 || code > 255) return false;
    keymap.keys[static_cast<xcb_keycode_t>(code)] = *std::move(key);
  }
  const auto counts = in.take((reply.nKeyActions + 3u) & ~3u);
  if (!counts) return false;
  for (unsigned i = 0, code = reply.firstKeyAction; i < reply.nKeyActions; ++i, ++code) {
    const auto added = read_added_modifiers(in, (*counts)[i]);
    const auto key = keymap.keys.find(static_cast<xcb_keycode_t>(code));
    if (!added || key == keymap.keys.end()) return false;
    key->second.adds = *added;
  }
  return true;
}

bool read_names(const xcb_xkb_get_names_reply_t& reply, X11Keymap& keymap) {
  ByteReader in = lists_of(reply);
  for (unsigned i = 0, code = reply.firstKey; i < reply.nKeys; ++i, ++code) {
    const auto name = read_name(in);
    if (!name) return false;
    if (!name->empty()) keymap.names.try_emplace(*name, static_cast<xcb_keycode_t>(code));
  }
  for (unsigned i = 0; i < reply.nKeyAliases; ++i) {
    const auto name = read_name(in), other = read_name(in);
    if (!name || !other) return false;
    if (const auto key = keymap.names.find(*name); key != keymap.names.end()) {
      keymap.names.try_emplace(*other, key->second);
    }
  }
  return true;
}

}  // namespace

xkb_keysym_t X11Keymap::Key::symbol(std::size_t level) const {
  return layouts.empty() || level >= layouts[0].size() ? XKB_KEY_NoSymbol : layouts[0][level].symbol;
}

Result<X11Keymap> read_x11_keymap(const X11Connection& x) {
  constexpr std::uint16_t parts = XCB_XKB_MAP_PART_KEY_TYPES | XCB_XKB_MAP_PART_KEY_SYMS | XCB_XKB_MAP_PART_KEY_ACTIONS;
  constexpr std::uint32_t details = XCB_XKB_NAME_DETAIL_KEY_NAMES | XCB_XKB_NAME_DETAIL_KEY_ALIASES;
  const auto map = x.reply(xcb_xkb_get_map_reply, xcb_xkb_get_map(x, XCB_XKB_ID_USE_CORE_KBD, parts, 0, 0, 0, 0, 0, 0,
                                                                  0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
  if (!map) return tl::unexpected(map.error());
  const auto names = x.reply(xcb_xkb_get_names_reply, xcb_xkb_get_names(x, XCB_XKB_ID_USE_CORE_KBD, details));
  if (!names) return tl::unexpected(names.error());
  auto keymap = x11_keymap(**map, **names);
  if (!keymap) return tl::unexpected(Failure::not_found());
  return *std::move(keymap);
}

std::optional<X11Keymap> x11_keymap(const xcb_xkb_get_map_reply_t& map, const xcb_xkb_get_names_reply_t& names) {
  X11Keymap keymap;
  if (!read_keys(map, keymap) || !read_names(names, keymap)) return std::nullopt;
  return keymap;
}

}  // namespace zelto::platform
