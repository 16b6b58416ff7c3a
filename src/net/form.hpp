#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "base/secret.hpp"

namespace zelto::net {

/// Names with their values, in order, as a query or a form body holds them.
using FormFields = std::vector<std::pair<std::string_view, std::string_view>>;

/// application/x-www-form-urlencoded: a blank is "+", and only letters, digits and "*-._" stand for themselves.
SecretText form_encode(const FormFields& fields);

/// Never fails: what is not UTF-8 becomes U+FFFD, and a piece without "=" is a name with an empty value.
std::vector<std::pair<SecretText, SecretText>> form_decode(std::string_view text);

}  // namespace zelto::net
