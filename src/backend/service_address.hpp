#pragma once

#include <string_view>

#include "base/json.hpp"
#include "net/url.hpp"

namespace zelto::backend {

/// The address of a service that we trust with credentials: HTTPS, and nothing but a host and perhaps a port.
bool is_https_origin(const net::Url& url);

/// Whether a key may be sent with every request and shipped in every copy of the program. A secret key of the service
/// may not.
bool is_public_service_key(std::string_view key);

/// What a web token says in its middle part, without any check of its signature. Null when it says nothing readable.
json::Value read_token_claims(std::string_view token);

}  // namespace zelto::backend
