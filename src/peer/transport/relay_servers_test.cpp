#include "peer/transport/relay_servers.hpp"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/error.hpp"

namespace zelto::peer {
namespace {

using Urls = std::vector<std::string>;

wire::IceServer server(Urls urls, std::string_view username = "user", std::string_view credential = "secret") {
  return {std::move(urls), SecretText(username), SecretText(credential)};
}

std::string refusal(const std::vector<wire::IceServer>& servers, bool relay_only = false) {
  try {
    prepare_ice_servers(servers, relay_only);
    return "";
  } catch (const EngineError& error) {
    return error.what();
  }
}

TEST(IceServers, are_checked) {
  const std::string url = "turn:h";
  const std::string long_url = "turn:" + std::string(1019, 'h');
  const std::string invalid = "invalid or unavailable relay configuration";
  EXPECT_EQ(refusal({}), "");
  EXPECT_EQ(refusal(std::vector(8, server(Urls(8, long_url), std::string(256, 'u'), std::string(1024, 'c')))), "");
  const struct {
    std::vector<wire::IceServer> servers;
    bool relay_only;
    std::string sentence;
  } cases[] = {
      {std::vector(9, server({url})), false, invalid},
      {{server({})}, false, invalid},
      {{server(Urls(9, url))}, false, invalid},
      {{server({long_url + "h"})}, false, invalid},
      {{server({url}, std::string(257, 'u'))}, false, invalid},
      {{server({url}, "user", std::string(1025, 'c'))}, false, invalid},
      {{}, true, invalid},
      {{server({"stun:h"})}, true, invalid},
      {{server({url}, "user", "")}, false, "WebRTC: TURN server without username or credential"},
      {{server({"turns:h:443?transport=udp"})}, false, "configured relay transport is unsupported"},
  };
  for (const auto& [servers, relay_only, sentence] : cases) EXPECT_EQ(refusal(servers, relay_only), sentence);
}

TEST(IceServers, tell_how_they_see_this_computer_when_direct_ways_are_wanted) {
  const std::pair<Urls, Urls> cases[] = {
      {{"turn:h:3478", "turn:h:3478?transport=tcp"}, {"stun:h:3478"}},
      {{"turn:h?transport=udp", "turn:h", "turn:i"}, {"stun:h", "stun:i"}},
      {{"turn:h", "stun:h"}, {}},
      {{"turn:h?transport=udp&x=1", "turns:h", "TURN:h"}, {}},
  };
  for (auto [urls, derived] : cases) {
    EXPECT_EQ(prepare_ice_servers({server(urls)}, true)[0].urls, urls);
    const auto prepared = prepare_ice_servers({server(urls)}, false)[0];
    urls.insert(urls.end(), derived.begin(), derived.end());
    EXPECT_EQ(prepared.urls, urls);
    EXPECT_EQ(prepared.username, "user");
    EXPECT_EQ(prepared.credential, "secret");
  }
}

TEST(IceServers, can_be_reduced_to_those_behind_tcp) {
  const std::vector<wire::IceServer> servers{
      server({"turn:a", "stun:a"}), server({"turn:b", "turns:b", "turn:b?transport=tcp", "turns:b?transport=udp"})};
  EXPECT_EQ(turn_tcp_servers(servers), std::vector{server({"turns:b", "turn:b?transport=tcp"})});
  EXPECT_THROW(turn_tcp_servers({server({"turn:a"}, "")}), EngineError);
  EXPECT_THROW(turn_tcp_servers({server({"a"})}), EngineError);
}

TEST(RelayPolicy, comes_from_three_sources) {
  EXPECT_FALSE(relay_only_enabled(false, false));
  EXPECT_TRUE(relay_only_enabled(true, false));
  EXPECT_TRUE(relay_only_enabled(false, true));
  for (const char* value : {"1", "1 ", "true", "yes", ""}) {
    setenv("ZELTO_RELAY_ONLY", value, 1);
    EXPECT_EQ(relay_only_enabled(false, false), std::string_view(value) == "1");
  }
  unsetenv("ZELTO_RELAY_ONLY");
}

}  // namespace
}  // namespace zelto::peer
