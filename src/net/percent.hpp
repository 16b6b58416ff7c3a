#pragma once

#include <string_view>

#include "base/secret.hpp"

namespace zelto::net {

/// Appends `text` with "%XX" for every byte that is no printable ASCII character or stands in `reserved`.
void append_percent_encoded(SecretText& out, std::string_view text, std::string_view reserved);

/// A "%" without two hexadecimal digits behind it stays as it is.
SecretText percent_decode(std::string_view text);

}  // namespace zelto::net
