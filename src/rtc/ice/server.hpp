#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/secret.hpp"

namespace zelto::rtc::ice {

/// A server that helps to find a path, as it is configured: one or more URLs under one pair of credentials.
struct Server {
  std::vector<std::string> urls;
  std::string username;
  SecretText credential;
  /// Those of the URLs that a socket carries over a stream, though it makes them look like UDP.
  std::vector<std::string> urls_over_stream = {};
};

enum class Scheme { stun, stuns, turn, turns };
enum class Transport { udp, tcp };

struct ServerUrl {
  Scheme scheme;
  std::string host;  // an IPv6 address stands without its brackets
  std::uint16_t port;
  Transport transport;

  bool is_relay() const { return scheme == Scheme::turn || scheme == Scheme::turns; }
  bool operator==(const ServerUrl&) const = default;
};

/// Reads every URL of a server, in order. Throws an `EngineError` for a URL that is none, and for a relay without
/// credentials. The sentence repeats nothing of the server.
std::vector<ServerUrl> parse_urls(const Server& server);

}  // namespace zelto::rtc::ice
