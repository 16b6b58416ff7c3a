#include "peer/transport/relay_servers.hpp"

#include <algorithm>
#include <string_view>

#include "peer/transport/switches.hpp"
#include "peer/transport/transport_error.hpp"

namespace zelto::peer {
namespace {

using Kind = TransportError::Kind;
using rtc::ice::Scheme;
using rtc::ice::ServerUrl;
using rtc::ice::Transport;

constexpr std::size_t most_servers = 8;
constexpr std::size_t most_urls = 8;
constexpr std::size_t longest_url = 1024;
constexpr std::size_t longest_username = 256;
constexpr std::size_t longest_credential = 1024;

rtc::ice::Server for_stack(const wire::IceServer& server) {
  return {server.urls, std::string(server.username.view()), server.credential};
}

bool is_within_limits(const wire::IceServer& server) {
  return !server.urls.empty() && server.urls.size() <= most_urls &&
         std::ranges::all_of(server.urls, [](const std::string& url) { return url.size() <= longest_url; }) &&
         server.username.size() <= longest_username && server.credential.size() <= longest_credential;
}

std::vector<ServerUrl> read_urls(const rtc::ice::Server& server) {
  try {
    return rtc::ice::parse_urls(server);
  } catch (const EngineError& error) {
    throw TransportError(Kind::web_rtc, error.what());
  }
}

/// Relays that listen for UDP answer plain STUN questions at the same port.
void add_stun_urls(std::vector<std::string>& urls) {
  const std::vector<std::string> configured = urls;
  for (const std::string_view url : configured) {
    constexpr std::string_view scheme = "turn:";
    if (!url.starts_with(scheme)) continue;
    const std::size_t question = std::min(url.find('?'), url.size());
    if (question < url.size() && url.substr(question) != "?transport=udp") continue;
    std::string stun = "stun:" + std::string(url.substr(scheme.size(), question - scheme.size()));
    if (std::ranges::find(urls, stun) == urls.end()) urls.push_back(std::move(stun));
  }
}

}  // namespace

bool relay_only_enabled(bool is_demanded, bool is_preferred) {
  return is_demanded || is_switched_on("ZELTO_RELAY_ONLY") || is_preferred;
}

bool turn_tcp_only() {
  return is_switched_on("ZELTO_TURN_TCP_ONLY");
}

std::vector<rtc::ice::Server> prepare_ice_servers(const std::vector<wire::IceServer>& servers, bool relay_only) {
  if (servers.size() > most_servers) throw TransportError(Kind::invalid_relay_configuration);
  std::vector<rtc::ice::Server> prepared;
  bool has_relay = false;
  for (const wire::IceServer& server : servers) {
    if (!is_within_limits(server)) throw TransportError(Kind::invalid_relay_configuration);
    prepared.push_back(for_stack(server));
    for (const ServerUrl& url : read_urls(prepared.back())) {
      has_relay |= url.is_relay();
      if (url.scheme == Scheme::turns && url.transport != Transport::tcp) {
        throw TransportError(Kind::unsupported_relay_transport);
      }
    }
    if (!relay_only) add_stun_urls(prepared.back().urls);
  }
  if (relay_only && !has_relay) throw TransportError(Kind::invalid_relay_configuration);
  return prepared;
}

std::vector<wire::IceServer> turn_tcp_servers(const std::vector<wire::IceServer>& servers) {
  std::vector<wire::IceServer> kept;
  for (const wire::IceServer& server : servers) {
    const auto parsed = rtc::ice::parse_urls(for_stack(server));
    wire::IceServer relays{{}, server.username, server.credential};
    for (std::size_t i = 0; i < parsed.size(); ++i) {
      if (parsed[i].is_relay() && parsed[i].transport == Transport::tcp) relays.urls.push_back(server.urls[i]);
    }
    if (!relays.urls.empty()) kept.push_back(std::move(relays));
  }
  return kept;
}

}  // namespace zelto::peer
