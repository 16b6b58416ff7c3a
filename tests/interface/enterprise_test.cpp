#include "online.hpp"

namespace zelto::test {
namespace {

using Enterprise = SignIn;

TEST_F(Enterprise, has_a_page_of_its_own) {
  EXPECT_TRUE(ask("account_sign_in").starts_with(R"("https://localhost:9443/auth/v1/sso?)"));
  EXPECT_EQ(ask("account_cancel"), "null");
  EXPECT_EQ(sign_in("max@example.com"), "authenticated");
}

TEST_F(Online, the_service_can_move_to_its_second_address) {
  EXPECT_EQ(ask("remote_register"), "null");
  const std::string online = "ready: Ready for an attended connection " + number_;
  EXPECT_EQ(reach("ready"), online);
  control("connection_open", json::object({{"open", false}}));
  control("connection_open", json::object({{"open", true}, {"port", 9445}}));
  control("cut");
  reach("connecting");
  EXPECT_EQ(reach("ready"), online);
}

}  // namespace
}  // namespace zelto::test
