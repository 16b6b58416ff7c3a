/*
 * Checks two rules at the edges of the sign-in: a shutdown moves the generation on and refuses
 * when the counter is full, and a login hint joins the address only if it looks like an email
 * address.
 */
#include <gtest/gtest.h>

#include <limits>

#include "account/account_state.hpp"
#include "account/login_hint.hpp"
#include "async/runtime.hpp"

namespace zelto::account {
namespace {

TEST(Shutdown, outdates_every_step_of_the_sign_in) {
  const async::Runtime runtime({"test"});
  const auto account = new_account_state();
  account->state.try_lock().value()->phase = "authenticated";
  EXPECT_TRUE(runtime.spawn(end_sign_in_for_shutdown(account)).wait().has_value());
  {
    const auto state = account->state.try_lock().value();
    EXPECT_EQ(state->phase, "signed_out");
    EXPECT_EQ(state->generation, 1u);
    // The highest value leaves no next number, so the second shutdown has to fail. The lock ends
    // with this block, before that shutdown needs it.
    state->generation = std::numeric_limits<std::uint64_t>::max();
  }
  EXPECT_STREQ(runtime.spawn(end_sign_in_for_shutdown(account)).wait().failure()->what(),
               "Sign-in generation exhausted");
}

TEST(LoginHint, only_an_email_address_is_added) {
  // 254 characters are still accepted; one more "a" makes 255 and the hint is dropped.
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
  // Blanks around a hint are cut off, one inside rejects it. Without a usable hint the address
  // comes back letter for letter, capitals included.
  for (const auto& [address, hint, expected] : cases) EXPECT_EQ(add_login_hint(address, hint), expected);
}

}  // namespace
}  // namespace zelto::account
