/*
 * Runs add_login_hint over pairs of address and hint, with the expected address written out in
 * full.
 */
#include <gtest/gtest.h>

#include "account/login_hint.hpp"

namespace zelto::account {
namespace {

TEST(LoginHint, only_an_email_address_is_added) {
  // 253 letters and the @ make 254 bytes, the longest hint that is added; the case with one more
  // letter leaves the address alone.
  const std::string longest = std::string(253, 'a') + "@";
  const struct {
    std::string address;
    std::optional<std::string> hint;
    std::string expected;
  } cases[] = {
      {"https://id.example/a?b=c", " me+1@example.com\n", "https://id.example/a?b=c&login_hint=me%2B1%40example.com"},
      {"https://id.example/a", longest, "https://id.example/a?login_hint=" + std::string(253, 'a') + "%40"},
      {"https://id.example/a", longest + "a", "https://id.example/a"},
      {"https://id.example/a", "me @example.com", "https://id.example/a"},
      {"https://id.example/a", "me", "https://id.example/a"},
      {"https://ID.example/a", std::nullopt, "https://ID.example/a"},
      {"no address", "me@example.com", "no address"},
  };
  // The first case shows that the hint is trimmed, that the existing query stays, and that the
  // plus sign is escaped, since a bare one in a query is often read as a space.
  for (const auto& [address, hint, expected] : cases) EXPECT_EQ(add_login_hint(address, hint), expected);
}

}  // namespace
}  // namespace zelto::account
