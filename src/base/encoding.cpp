/*
 * Converts bytes to hexadecimal and Base64 text and back through libsodium. The encoders make room
 * for the terminating zero that libsodium writes, then drop it. The decoders compare where
 * libsodium stopped with the end of the text, because it reports success even when it stops early
 * at a foreign character.
 */
#include "base/encoding.hpp"

#include <sodium.h>

namespace zelto {
namespace {

int sodium_variant(Base64 form) {
  switch (form) {
    case Base64::standard:
      return sodium_base64_VARIANT_ORIGINAL;
    case Base64::standard_unpadded:
      return sodium_base64_VARIANT_ORIGINAL_NO_PADDING;
    case Base64::url:
      return sodium_base64_VARIANT_URLSAFE;
    case Base64::url_unpadded:
      return sodium_base64_VARIANT_URLSAFE_NO_PADDING;
  }
  return sodium_base64_VARIANT_ORIGINAL;
}

}  // namespace

std::string to_hex(BytesView bytes) {
  // Two digits for each byte and the zero: three bytes need 7 characters, of which 6 remain.
  std::string text(bytes.size() * 2 + 1, '\0');
  sodium_bin2hex(text.data(), text.size(), bytes.data(), bytes.size());
  text.pop_back();
  return text;
}

std::optional<Bytes> from_hex(std::string_view text) {
  if (text.size() % 2 != 0) return std::nullopt;
  // No digits are valid and mean no bytes, unlike the nullopt of a failure.
  if (text.empty()) return Bytes{};
  Bytes bytes(text.size() / 2);
  std::size_t length = 0;
  const char* end = nullptr;
  if (sodium_hex2bin(bytes.data(), bytes.size(), text.data(), text.size(), nullptr, &length, &end) != 0 ||
      end != text.data() + text.size() || length != bytes.size()) {
    return std::nullopt;
  }
  return bytes;
}

std::string printable_record_prefix(BytesView bytes, std::size_t limit) {
  std::string text;
  for (const std::uint8_t byte : bytes.first(std::min(limit, bytes.size()))) {
    // A space becomes a dot too.
    text += byte > ' ' && byte <= '~' ? static_cast<char>(byte) : '.';
  }
  return text;
}

std::string to_base64(BytesView bytes, Base64 form) {
  std::string text(sodium_base64_encoded_len(bytes.size(), sodium_variant(form)), '\0');
  sodium_bin2base64(text.data(), text.size(), bytes.data(), bytes.size(), sodium_variant(form));
  text.pop_back();
  return text;
}

std::optional<SecretBytes> from_base64(std::string_view text, Base64 form) {
  // Enough room with or without padding: 7 unpadded characters get 7 / 4 * 3 + 3 = 6 bytes and
  // fill 5.
  SecretBytes bytes(text.size() / 4 * 3 + 3);
  std::size_t length = 0;
  const char* end = nullptr;
  if (sodium_base642bin(bytes.data(), bytes.size(), text.data(), text.size(), nullptr, &length, &end,
                        sodium_variant(form)) != 0 ||
      end != text.data() + text.size()) {
    return std::nullopt;
  }
  bytes.resize(length);
  return bytes;
}

}  // namespace zelto
