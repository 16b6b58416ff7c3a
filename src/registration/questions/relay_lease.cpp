#include "registration/questions/relay_lease.hpp"

#include <algorithm>

#include "base/error.hpp"

namespace zelto::registration {
namespace {

constexpr std::uint64_t longest_lease = 3600;
constexpr std::size_t most_servers = 8, most_urls = 8;
constexpr std::size_t longest_url = 1024, longest_username = 256, longest_credential = 1024;

bool is_sound(const wire::IceServer& server) {
  const auto is_short = [](const std::string& url) { return url.size() <= longest_url; };
  return !server.urls.empty() && server.urls.size() <= most_urls && std::ranges::all_of(server.urls, is_short) &&
         server.username.size() <= longest_username && server.credential.size() <= longest_credential;
}

}  // namespace

void check_relay_lease(const wire::IceLease& lease, std::uint64_t now, std::uint64_t authorization_expires_at) {
  const bool is_in_time = lease.expires_at > now && lease.expires_at - now <= longest_lease;
  require(is_in_time && lease.expires_at <= authorization_expires_at && lease.servers.size() <= most_servers,
          "Relay configuration has invalid bounds or expiry");
  require(std::ranges::all_of(lease.servers, is_sound), "Invalid relay configuration bounds");
}

bool is_sound_relay_lease(const wire::IceLease& lease, std::uint64_t now, std::uint64_t authorization_expires_at) {
  try {
    check_relay_lease(lease, now, authorization_expires_at);
    return true;
  } catch (const EngineError&) {
    return false;
  }
}

}  // namespace zelto::registration
