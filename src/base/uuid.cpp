#include "base/uuid.hpp"

#include "base/crypto.hpp"
#include "base/encoding.hpp"
#include "base/text.hpp"

namespace zelto {
namespace {

constexpr std::size_t hyphens[] = {8, 13, 18, 23};

bool is_hyphen_place(std::size_t position) {
  return position == hyphens[0] || position == hyphens[1] || position == hyphens[2] || position == hyphens[3];
}

}  // namespace

Uuid Uuid::random() {
  Uuid id{random_array<16>()};
  id.bytes[6] = static_cast<std::uint8_t>((id.bytes[6] & 0x0f) | 0x40);
  id.bytes[8] = static_cast<std::uint8_t>((id.bytes[8] & 0x3f) | 0x80);
  return id;
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
  constexpr std::string_view urn = "urn:uuid:";
  if (text.size() == 45 && equal_ignoring_ascii_case(text.substr(0, urn.size()), urn)) {
    text.remove_prefix(urn.size());
  } else if (text.size() == 38 && text.front() == '{' && text.back() == '}') {
    text = text.substr(1, 36);
  } else if (text.size() != 36 && text.size() != 32) {
    return std::nullopt;
  }

  std::string digits;
  digits.reserve(32);
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text.size() == 36 && is_hyphen_place(i)) {
      if (text[i] != '-') return std::nullopt;
    } else {
      digits.push_back(text[i]);
    }
  }
  const auto bytes = decode_hex_pairs<16>(digits);
  return bytes ? std::optional(Uuid{*bytes}) : std::nullopt;
}

std::string Uuid::text() const {
  std::string text = to_hex(bytes);
  for (const std::size_t place : hyphens) text.insert(place, 1, '-');
  return text;
}

}  // namespace zelto
