#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::account {

/// The code in a request by which the browser comes back from the identity service. The request must be exactly the one
/// that this sign-in expects at 127.0.0.1 and that port.
std::optional<SecretText> parse_loopback_callback_request(std::string_view request, std::uint16_t port,
                                                          std::string_view state);

/// A text that can be a sign-in code.
bool is_sign_in_code(std::string_view text);

}  // namespace zelto::account
