/*
 * Checks the URL parser through its one public function: what it makes of good URLs, which texts
 * it refuses, and when credentials are required. Each test runs a table of cases and names the
 * failing text where it can.
 */
#include "rtc/ice/server.hpp"

#include <gtest/gtest.h>

#include "base/error.hpp"

namespace zelto::rtc::ice {
namespace {

TEST(ServerUrl, knows_the_defaults_of_each_scheme) {
  const std::pair<const char*, ServerUrl> cases[] = {
      {"stun:h", {Scheme::stun, "h", 3478, Transport::udp}},
      {"stuns:h", {Scheme::stuns, "h", 5349, Transport::tcp}},
      {"turn:h", {Scheme::turn, "h", 3478, Transport::udp}},
      {"turns:h", {Scheme::turns, "h", 5349, Transport::tcp}},
      {"turn:relay.example:80?transport=tcp", {Scheme::turn, "relay.example", 80, Transport::tcp}},
      {"turn:h?transport=udp&x=1", {Scheme::turn, "h", 3478, Transport::udp}},
      {"turns:h:443?transport=udp", {Scheme::turns, "h", 443, Transport::udp}},
      {"TURN:192.0.2.1:40000?transport=udp", {Scheme::turn, "192.0.2.1", 40000, Transport::udp}},
      {"turn:[2001:db8::1]:40000", {Scheme::turn, "2001:db8::1", 40000, Transport::udp}},
      {"stun:[::1]", {Scheme::stun, "::1", 3478, Transport::udp}},
  };
  // Credentials are given throughout, so that relay URLs are not refused for lack of them. The
  // comparison covers all four fields.
  for (const auto& [text, url] : cases) {
    EXPECT_EQ(parse_urls({{text}, "user", SecretText("secret")}), std::vector{url}) << text;
  }
}

TEST(ServerUrl, refuses_what_is_none) {
  for (const char* text : {"", "h", "http:h", "stun:", "stun://h", "stun::3478", "stun:h:", "stun:h:0", "stun:h:65536",
                           "stun:h:+1", "stun:h:1:2", "stun:[::1", "stun:[h]", "stun:[::1]1", "stun:2001:db8::1",
                           "stun:a b", "turn:user@h", "turn:h?transport=sctp"}) {
    EXPECT_THROW(parse_urls({{text}, "user", SecretText("secret")}), EngineError) << text;
  }
}

TEST(ServerUrl, a_relay_needs_credentials_and_errors_never_show_them) {
  EXPECT_NO_THROW(parse_urls({{"stun:h"}, "", SecretText()}));
  // One half is missing at a time, since either gap must be enough for a refusal.
  for (const auto& [username, credential] : {std::pair{"somebody", ""}, std::pair{"", "hidden"}}) {
    for (const char* url : {"turn:h", "turns:h"}) {
      try {
        parse_urls({{url}, username, SecretText(credential)});
        ADD_FAILURE() << url;
      } catch (const EngineError& error) {
        // Comparing the whole sentence proves that neither the user name nor the credential
        // slipped into it.
        EXPECT_STREQ(error.what(), "TURN server without username or credential");
      }
    }
  }
}

}  // namespace
}  // namespace zelto::rtc::ice
