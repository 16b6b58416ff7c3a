#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto {

std::string to_hex(BytesView bytes);

/// Accepts digits in either case; anything else, and an odd number of digits, gives nothing.
std::optional<Bytes> from_hex(std::string_view text);

enum class Base64 { standard, standard_unpadded, url, url_unpadded };

std::string to_base64(BytesView bytes, Base64 form);

/// Strict: the exact alphabet and padding of `form`, no white space, no stray bits.
std::optional<SecretBytes> from_base64(std::string_view text, Base64 form);

}  // namespace zelto
