#pragma once

#include <optional>
#include <string_view>

#include "base/secret.hpp"
#include "net/url.hpp"

namespace zelto::net {

/// What the environment says of the way to that host: the text that names a proxy, or nothing for a direct connection.
std::optional<SecretText> proxy_for_connection_service(std::string_view host);

/// The proxy that such a text names; nothing when it is no HTTP proxy, for which "http://" has to stand before the
/// name.
std::optional<Url> http_proxy(std::string_view text);

}  // namespace zelto::net
