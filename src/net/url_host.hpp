#pragma once

#include <optional>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::net {

/// The host of a web address in its normal form: a lower-case name, a dotted IPv4 address, or an IPv6 address in
/// brackets. Nothing for what cannot be a host. Names outside ASCII must be given in their "xn--" form.
std::optional<SecretText> normal_host(std::string_view text);

/// The host of an address with another scheme, where it is any text.
std::optional<SecretText> opaque_host(std::string_view text);

}  // namespace zelto::net
