#include "net/proxy.hpp"

#include <cstdlib>

#include "base/text.hpp"

namespace zelto::net {
namespace {

/// Nothing also for a value that is no text.
std::optional<std::string_view> environment(const char* name) {
  const char* value = std::getenv(name);
  if (value == nullptr || !is_valid_utf8(value)) return std::nullopt;
  return value;
}

/// An entry stands for a host, for everything inside a domain, or as "*" for all hosts.
bool matches(std::string_view entry, std::string_view host) {
  if (entry == "*" || equal_ignoring_ascii_case(entry, host)) return true;
  entry.remove_prefix(std::min(entry.find_first_not_of('.'), entry.size()));
  const std::size_t length = entry.size() + 1;
  return host.size() >= length && host[host.size() - length] == '.' &&
         equal_ignoring_ascii_case(host.substr(host.size() - entry.size()), entry);
}

bool is_exempt(std::string_view host) {
  const auto upper = environment("NO_PROXY");
  std::string_view rest = upper ? *upper : environment("no_proxy").value_or("");
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.find(','), rest.size());
    const std::string_view entry = trim(rest.substr(0, end));
    if (!entry.empty() && matches(entry, host)) return true;
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return false;
}

}  // namespace

std::optional<SecretText> proxy_for_connection_service(std::string_view host) {
  if (is_exempt(host)) return std::nullopt;
  for (const char* name : {"HTTPS_PROXY", "https_proxy", "ALL_PROXY", "all_proxy"}) {
    const std::string_view proxy = trim(environment(name).value_or(""));
    if (!proxy.empty()) return SecretText(proxy);
  }
  return std::nullopt;
}

std::optional<Url> http_proxy(std::string_view text) {
  auto url = Url::parse(text);
  if (!url || !url->host() || (url->scheme() != "http" && url->scheme() != "https")) return std::nullopt;
  return url;
}

}  // namespace zelto::net
