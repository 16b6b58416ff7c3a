#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.hpp"
#include "base/json.hpp"
#include "net/url.hpp"

namespace zelto::backend {

/// Where the remote services are and how to trust them.
struct ServiceConfig {
  std::uint16_t schema = 0;
  std::string identity_url;  // also of the data service
  std::string public_key;    // the data service's key for everybody
  std::string signaling_url;
  std::vector<std::string> signaling_urls;
  std::string authority_url;
  std::vector<std::string> authority_keys;
  std::string oauth_provider = "keycloak";
  std::optional<std::string> sso_domain;
  bool relay_only = false;
  bool customer_signup = false;
};
constexpr auto json_record(json::Tag<ServiceConfig>) {
  using T = ServiceConfig;
  return json::strict_record(json::field("schema", &T::schema), json::field("identity_url", &T::identity_url),
                             json::field("public_key", &T::public_key), json::field("signaling_url", &T::signaling_url),
                             json::field("signaling_urls", &T::signaling_urls, json::defaulted),
                             json::field("authority_url", &T::authority_url),
                             json::field("authority_keys", &T::authority_keys),
                             json::field("oauth_provider", &T::oauth_provider, json::defaulted),
                             json::field("sso_domain", &T::sso_domain, json::defaulted),
                             json::field("relay_only", &T::relay_only, json::defaulted),
                             json::field("customer_signup", &T::customer_signup, json::defaulted));
}

/// The configuration of this build. Whoever needs it asks for it anew; nothing keeps it.
ServiceConfig built_in_service_config();

inline constexpr std::size_t largest_service_config = 32'768;

/// A configuration from outside. It passes exactly when it could be built in.
ServiceConfig parse_public_service_config(std::string_view text);

void validate_service_config(const ServiceConfig& config);

std::vector<PublicKey> authority_public_keys(const ServiceConfig& config);

/// The connection service's addresses in the order in which they are tried, each once.
std::vector<net::Url> connection_service_endpoints(const ServiceConfig& config);

}  // namespace zelto::backend
