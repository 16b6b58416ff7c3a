#include "backend/service_config.hpp"

#include <fmt/ranges.h>

#include <algorithm>

#include "backend/authority_keys.hpp"
#include "backend/service_address.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::backend {
namespace {

constexpr std::size_t longest_address = 2'048;

ServiceConfig read_config(std::string_view text, const char* sentence_when_unreadable) {
  ServiceConfig config = require(json::try_read<ServiceConfig>(text), sentence_when_unreadable);
  validate_service_config(config);
  return config;
}

std::vector<std::string_view> connection_service_addresses(const ServiceConfig& config) {
  std::vector<std::string_view> addresses = {config.signaling_url};
  addresses.insert(addresses.end(), config.signaling_urls.begin(), config.signaling_urls.end());
  return addresses;
}

bool has_sound_shape(const ServiceConfig& config) {
  constexpr std::size_t most_further_addresses = 8;
  const auto is_short = [](std::string_view address) { return address.size() <= longest_address; };
  return config.schema == 2 && is_short(config.identity_url) && is_short(config.authority_url) &&
         config.signaling_urls.size() <= most_further_addresses &&
         std::ranges::all_of(connection_service_addresses(config), is_short);
}

/// A reader of addresses would drop some of these characters silently, and then two readers could see two addresses.
bool has_blank_or_control(std::string_view text) {
  while (!text.empty()) {
    const char32_t character = take_character(text);
    if (character < 0x20 || character == 0x7f || is_white_space(character)) return true;
  }
  return false;
}

void check_address_text(std::string_view text) {
  require(!has_blank_or_control(text), "Invalid secure service URL");
  const auto url = net::Url::parse(text);
  require(!url || url->port() != 0, "Invalid secure service URL");
}

bool is_anonymous_token(std::string_view key) {
  const std::size_t first = key.find('.');
  const std::size_t last = key.rfind('.');
  return std::ranges::count(key, '.') == 2 && first > 0 && last > first + 1 && last + 1 < key.size() &&
         read_token_claims(key)["role"].text() == "anon";
}

void check_connection_service(std::string_view address) {
  const net::Url url = require(net::Url::parse(address), "Invalid connection-service URL");
  require(url.scheme() == "wss" && url.host() && url.username().empty() && url.password().empty() && !url.query() &&
              !url.fragment(),
          "The Zelto connection service must use WSS without URL credentials");
}

template <class IsAllowed>
bool is_word(std::string_view text, std::size_t longest, IsAllowed is_allowed) {
  return !text.empty() && text.size() <= longest && std::ranges::all_of(text, is_allowed);
}

bool is_provider_character(char c) {
  return (c >= 'a' && c <= 'z') || is_ascii_digit(c) || c == '_' || c == '-';
}

bool is_domain_character(char c) {
  const char lower = to_ascii_lower(c);
  return (lower >= 'a' && lower <= 'z') || is_ascii_digit(c) || c == '.' || c == '-';
}

}  // namespace

ServiceConfig built_in_service_config() {
  return read_config(deployment().service_config, "The bundled service configuration is invalid");
}

ServiceConfig parse_public_service_config(std::string_view text) {
  require(text.size() <= largest_service_config, "Service configuration exceeds its size limit");
  return read_config(text, "Invalid public service configuration");
}

void validate_service_config(const ServiceConfig& config) {
  require(has_sound_shape(config), "Unsupported service configuration");

  check_address_text(config.identity_url);
  check_address_text(config.signaling_url);
  check_address_text(config.authority_url);
  for (const std::string& address : config.signaling_urls) check_address_text(address);

  const net::Url identity = require(net::Url::parse(config.identity_url), "Invalid identity service URL");
  require(is_https_origin(identity) && is_public_service_key(config.public_key),
          "A public HTTPS Zelto identity service is required");
  require(config.public_key.starts_with(deployment().publishable_key_prefix) || is_anonymous_token(config.public_key),
          "Only an anonymous or publishable public service key may be bundled");

  const net::Url authority = require(net::Url::parse(config.authority_url), "Invalid device identity authority URL");
  require(is_https_origin(authority), "The device identity authority must use a public HTTPS origin");
  authority_public_keys(config);

  for (const std::string_view address : connection_service_addresses(config)) check_connection_service(address);

  require(is_word(config.oauth_provider, 80, is_provider_character), "Invalid sign-in provider configuration");
  require(!config.sso_domain || is_word(*config.sso_domain, 253, is_domain_character), "Invalid enterprise SSO domain");
}

std::vector<PublicKey> authority_public_keys(const ServiceConfig& config) {
  const auto& texts = config.authority_keys;
  const auto has_length_of_key = [](std::string_view text) { return text.size() == 64; };
  require(!texts.empty() && texts.size() <= most_authority_keys && std::ranges::all_of(texts, has_length_of_key),
          "Invalid identity authority key configuration");
  return require(parse_authority_keys(fmt::format("{}", fmt::join(texts, ","))),
                 "Invalid identity authority public key");
}

std::vector<net::Url> connection_service_endpoints(const ServiceConfig& config) {
  std::vector<net::Url> endpoints;
  for (const std::string_view address : connection_service_addresses(config)) {
    net::Url url = require(net::Url::parse(address), "Invalid connection-service configuration");
    if (std::ranges::count(endpoints, url) == 0) endpoints.push_back(std::move(url));
  }
  return endpoints;
}

}  // namespace zelto::backend
