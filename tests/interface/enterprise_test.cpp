#include "sign_in.hpp"

namespace zelto::test {
namespace {

using Enterprise = SignIn;

TEST_F(Enterprise, has_a_page_of_its_own) {
  EXPECT_TRUE(ask("account_sign_in").starts_with(R"("https://localhost:9443/auth/v1/sso?)"));
  EXPECT_EQ(ask("account_cancel"), "null");
  EXPECT_EQ(sign_in("max@example.com"), "authenticated");
}

}  // namespace
}  // namespace zelto::test
