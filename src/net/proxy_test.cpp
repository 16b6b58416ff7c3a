#include "net/proxy.hpp"

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "net/proxy_tunnel.hpp"

namespace zelto::net {
namespace {

TEST(Proxy, the_environment_chooses_it) {
  using Environment = std::map<std::string, std::string>;
  const struct {
    Environment environment;
    std::string expected;  // empty for a direct connection
  } cases[] = {
      {{}, ""},
      {{{"HTTPS_PROXY", " \t"}, {"https_proxy", " http://a:1\n"}, {"ALL_PROXY", "http://b"}}, "http://a:1"},
      {{{"HTTPS_PROXY", "\xff"}, {"ALL_PROXY", ""}, {"all_proxy", "b:2"}}, "b:2"},
      {{{"HTTP_PROXY", "http://a"}}, ""},
      {{{"all_proxy", "a"}, {"NO_PROXY", "*"}}, ""},
      {{{"all_proxy", "a"}, {"NO_PROXY", " , one.Example.COM ,"}}, ""},
      {{{"all_proxy", "a"}, {"NO_PROXY", "x,..example.com"}}, ""},
      {{{"all_proxy", "a"}, {"NO_PROXY", "COM"}}, ""},
      {{{"all_proxy", "a"}, {"NO_PROXY", "e.example.com,ne.example.com,*.example.com,one"}}, "a"},
      {{{"all_proxy", "a"}, {"NO_PROXY", ""}, {"no_proxy", "*"}}, "a"},
      {{{"all_proxy", "a"}, {"no_proxy", "example.com"}}, ""},
  };
  for (const auto& [environment, expected] : cases) {
    for (const char* name :
         {"NO_PROXY", "no_proxy", "HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "ALL_PROXY", "all_proxy"}) {
      const auto value = environment.find(name);
      value != environment.end() ? ::setenv(name, value->second.c_str(), 1) : ::unsetenv(name);
    }
    const auto proxy = proxy_for_connection_service("one.example.com");
    EXPECT_EQ(proxy ? std::string(proxy->view()) : "", expected) << testing::PrintToString(environment);
  }
}

TEST(Proxy, only_http_proxies_are_used) {
  const struct {
    std::string text;
    int port;  // 0 for a direct connection
  } cases[] = {
      {"http://proxy", 80},   {"https://proxy/", 443},   {"HTTP://me:pw@[::1]:3128", 3128},
      {"proxy:3128", 0},      {"127.0.0.1:3128", 0},     {"socks5://proxy:1080", 0},
      {"ws://proxy:3128", 0}, {"http://proxy:99999", 0}, {"http://", 0},
  };
  for (const auto& [text, port] : cases) {
    const auto proxy = http_proxy(text);
    EXPECT_EQ(proxy ? proxy->port_or_default() : 0, port) << text;
  }
}

TEST(Proxy, credentials_are_sent_only_with_a_name) {
  const struct {
    const char* proxy;
    std::string expected;
  } cases[] = {
      {"http://a", ""},
      {"http://:secret@a", ""},
      {"http://me@a", "Proxy-Authorization: Basic bWU6\r\n"},
      {"http://m%C3%BC%40home:p%3Ass@a", "Proxy-Authorization: Basic bcO8QGhvbWU6cDpzcw==\r\n"},
  };
  for (const auto& [proxy, expected] : cases) {
    EXPECT_EQ(tunnel_request(*Url::parse(proxy), "[::1]", 443).view(),
              "CONNECT [::1]:443 HTTP/1.1\r\nHost: [::1]:443\r\n" + expected + "\r\n");
  }
}

TEST(Proxy, only_the_status_200_opens_a_tunnel) {
  const struct {
    std::string answer;
    bool opens;
  } cases[] = {
      {"HTTP/1.1 200 Connection established\r\n\r\n", true},
      {"HTTP/1.0 200\r\nVia: x\r\n\r\n", true},
      {" 200\r\n\r\n", true},
      {"200\r\n\r\n", false},
      {"\r\n\r\n", false},
      {"HTTP/1.1 2000 OK\r\n\r\n", false},
      {"HTTP/1.1  200 OK\r\n\r\n", false},
      {"HTTP/1.1 503 retry in 200 s\r\n\r\n", false},
      {"HTTP/1.1 407 No\r\nX: 1 200 \r\n\r\n", false},
      {"HTTP/1.1 200 OK\r\n", false},
  };
  for (const auto& [answer, opens] : cases) EXPECT_EQ(opens_tunnel(answer), opens) << answer;
}

}  // namespace
}  // namespace zelto::net
