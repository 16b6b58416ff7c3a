#include "backend/authority_keys.hpp"

#include <algorithm>

#include "base/encoding.hpp"
#include "base/text.hpp"

namespace zelto::backend {
namespace {

std::optional<PublicKey> parse_key(std::string_view text) {
  const auto key = decode_hex_pairs<32>(text);
  return key && is_sound_public_key(*key) ? key : std::nullopt;
}

}  // namespace

std::optional<std::vector<PublicKey>> parse_authority_keys(std::string_view text) {
  std::vector<PublicKey> keys;
  for (bool more = true; more;) {
    const std::size_t comma = text.find(',');
    more = comma != std::string_view::npos;
    const auto key = parse_key(trim(text.substr(0, comma)));
    if (!key || keys.size() == most_authority_keys || std::ranges::count(keys, *key) != 0) return std::nullopt;
    keys.push_back(*key);
    if (more) text.remove_prefix(comma + 1);
  }
  return keys;
}

}  // namespace zelto::backend
