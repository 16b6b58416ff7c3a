#include "backend/service_config.hpp"

#include <gtest/gtest.h>

#include <fmt/format.h>

#include "backend/authority_keys.hpp"
#include "backend/service_address.hpp"
#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"

namespace zelto::backend {
namespace {

/// The built-in configuration with one member replaced by this JSON, or removed when there is none.
std::string config_with(std::string_view key, std::string_view json) {
  auto config = json::read<std::map<std::string, json::Value>>(deployment().service_config);
  config.erase(std::string(key));
  if (!json.empty()) config.emplace(key, json::read<json::Value>(json));
  return std::string(json::write(config).view());
}

std::string refusal_of(std::string_view config) {
  try {
    parse_public_service_config(config);
    return "";
  } catch (const EngineError& failure) {
    return failure.what();
  }
}

std::string json_text(std::string_view text) {
  return fmt::format("\"{}\"", text);
}

std::string token(std::string_view claims) {
  return "e30." + to_base64(as_bytes(claims), Base64::url_unpadded) + ".c2ln";
}

std::string hex(const PublicKey& key) {
  return to_hex(key);
}

PublicKey new_key() {
  return SigningKey::generate().public_key();
}

TEST(ServiceConfig, each_fault_has_its_sentence) {
  const std::string long_address = "https://" + std::string(2'041, 'a');
  const std::string key = hex(new_key());
  const std::string key_of_small_order = "01" + std::string(62, '0');
  const auto list = [](std::string_view item, int count) {
    std::string text = "[";
    for (int i = 0; i < count; ++i) text += fmt::format("{}\"{}\"", i == 0 ? "" : ",", item);
    return text + "]";
  };

  constexpr const char* unreadable = "Invalid public service configuration";
  constexpr const char* shape = "Unsupported service configuration";
  constexpr const char* characters = "Invalid secure service URL";
  constexpr const char* identity = "A public HTTPS Zelto identity service is required";
  constexpr const char* public_key = "Only an anonymous or publishable public service key may be bundled";
  constexpr const char* authority = "The device identity authority must use a public HTTPS origin";
  constexpr const char* key_list = "Invalid identity authority key configuration";
  constexpr const char* bad_key = "Invalid identity authority public key";
  constexpr const char* connection = "The Zelto connection service must use WSS without URL credentials";
  constexpr const char* provider = "Invalid sign-in provider configuration";
  constexpr const char* domain = "Invalid enterprise SSO domain";
  const struct {
    std::string key, value, sentence;
  } cases[] = {
      {"schema", "2", ""},
      {"schema", "3", shape},
      {"schema", "65538", unreadable},
      {"schemas", "2", unreadable},
      {"signaling_url", "", unreadable},
      {"identity_url", json_text(long_address), shape},
      {"signaling_urls", list("wss://a.example/", 8), ""},
      {"signaling_urls", list("wss://a.example/", 9), shape},
      {"signaling_urls", list("wss://a.example/\\u3000", 1), characters},
      {"signaling_url", json_text("wss://a.example:0/v1/ws"), characters},
      {"identity_url", json_text("a.example"), "Invalid identity service URL"},
      {"identity_url", json_text("http://a.example"), identity},
      {"identity_url", json_text("https://a.example/api"), identity},
      {"identity_url", json_text("https://a.example/?"), identity},
      {"public_key", json_text(deployment().secret_key_prefix + "x"), identity},
      {"public_key", json_text(token(R"({"role":"service"})")), identity},
      {"public_key", json_text(token(R"({"role":"anon"})")), ""},
      {"public_key", json_text(token(R"({"role":"anon"})") + ".x"), public_key},
      {"public_key", json_text(token("{}")), public_key},
      {"public_key", json_text(deployment().publishable_key_prefix), ""},
      {"authority_url", json_text("a.example"), "Invalid device identity authority URL"},
      {"authority_url", json_text("https://a.example/"), ""},
      {"authority_url", json_text("https://a.example/x"), authority},
      {"authority_url", json_text("https://me@a.example"), authority},
      {"authority_keys", "[]", key_list},
      {"authority_keys", list(key, 5), key_list},
      {"authority_keys", list(key.substr(1), 1), key_list},
      {"authority_keys", list(key, 2), bad_key},
      {"authority_keys", list(key_of_small_order, 1), bad_key},
      {"signaling_url", json_text("wss"), "Invalid connection-service URL"},
      {"signaling_url", json_text("ws://a.example/v1/ws"), connection},
      {"signaling_urls", list("wss://me@a.example/", 1), connection},
      {"signaling_urls", list("wss://a.example/any/path", 1), ""},
      {"oauth_provider", "", ""},
      {"oauth_provider", json_text("Keycloak"), provider},
      {"oauth_provider", json_text(std::string(81, 'a')), provider},
      {"sso_domain", "null", ""},
      {"sso_domain", json_text(""), domain},
      {"sso_domain", json_text("Example.com"), ""},
      {"sso_domain", json_text("example_com"), domain},
  };
  for (const auto& [changed, value, sentence] : cases) {
    EXPECT_EQ(refusal_of(config_with(changed, value)), sentence) << changed << ": " << value;
  }
}

TEST(ServiceConfig, the_size_is_judged_before_the_text) {
  std::string text = deployment().service_config;
  text.resize(largest_service_config, ' ');
  EXPECT_EQ(refusal_of(text), "");
  EXPECT_EQ(refusal_of(text + " "), "Service configuration exceeds its size limit");
}

TEST(ServiceConfig, endpoints_that_mean_the_same_are_tried_once) {
  ServiceConfig config = built_in_service_config();
  config.signaling_url = "wss://a.example/v1/ws";
  config.signaling_urls = {"wss://b.example/v1/ws", "wss://A.example:443/v1/ws", "wss://b.example/"};
  std::vector<std::string_view> hosts;
  const auto endpoints = connection_service_endpoints(config);
  for (const net::Url& url : endpoints) hosts.push_back(url.text());
  EXPECT_EQ(hosts,
            (std::vector<std::string_view>{"wss://a.example/v1/ws", "wss://b.example/v1/ws", "wss://b.example/"}));
}

TEST(AuthorityKeys, keep_their_order_and_are_taken_all_or_not_at_all) {
  const PublicKey a = new_key();
  const PublicKey b = new_key();
  const std::string both = hex(a) + ", " + hex(b);
  EXPECT_EQ(parse_authority_keys(both), (std::vector{a, b}));
  for (const std::string& text : {std::string(), both + ",", hex(a).substr(2), both + "," + hex(a)}) {
    EXPECT_EQ(parse_authority_keys(text), std::nullopt) << text;
  }
}

TEST(ServiceKey, only_a_key_that_says_it_is_secret_is_refused) {
  const std::pair<std::string, bool> cases[] = {
      {"", false},
      {std::string(16'384, 'k'), true},
      {std::string(16'385, 'k'), false},
      {"a\tb", false},
      {"a\x7f", false},
      {"schl\xc3\xbcssel", true},
      {token(R"({"role":7})"), true},
      {token(R"({"role":"admin"})"), false},
      {"a.eyJyb2xlIjoiYWRtaW4ifQ==", true},
      {"a.b.c", true},
  };
  for (const auto& [key, is_public] : cases) EXPECT_EQ(is_public_service_key(key), is_public) << key.substr(0, 80);
}

}  // namespace
}  // namespace zelto::backend
