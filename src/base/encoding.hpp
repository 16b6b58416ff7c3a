#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto {

std::string to_hex(BytesView bytes);

/// Accepts digits in either case; anything else, and an odd number of digits, gives nothing.
std::optional<Bytes> from_hex(std::string_view text);

/// The same for a fixed number of bytes, such as a key.
template <std::size_t N>
std::optional<std::array<std::uint8_t, N>> decode_hex_pairs(std::string_view text) {
  const auto bytes = text.size() == 2 * N ? from_hex(text) : std::nullopt;
  if (!bytes) return std::nullopt;
  std::array<std::uint8_t, N> array;
  std::copy(bytes->begin(), bytes->end(), array.begin());
  return array;
}

/// The beginning of unknown bytes, for a log: a dot stands for whatever is no printable character.
std::string printable_record_prefix(BytesView bytes, std::size_t limit);

enum class Base64 { standard, standard_unpadded, url, url_unpadded };

std::string to_base64(BytesView bytes, Base64 form);

/// Strict: the exact alphabet and padding of `form`, no white space, no stray bits.
std::optional<SecretBytes> from_base64(std::string_view text, Base64 form);

}  // namespace zelto
