#include "registration/computer/device_login.hpp"

#include "registration/service_test.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

class DeviceLogin : public ServiceTest {
protected:
  std::string log_in(const wire::DeviceTicket& ticket, std::string_view signer, DeviceLoginLimits limits = {}) {
    auto connection = connect();
    return failure_of([&] { run(log_in_device(connection, ticket, signer_of(signer), limits)); });
  }
};

TEST_F(DeviceLogin, a_device_with_a_ticket_and_its_key_is_registered) {
  EXPECT_EQ(log_in(ticket_of("Front desk"), "Front desk"), "fine");
  EXPECT_EQ(log_in(ticket_of("Back office", "ada@example.com"), "Back office"), "fine") << "staff has no company";
  EXPECT_EQ(log_in(ticket_of("Pia's laptop"), "Pia's laptop"), "fine");

  const std::string closed = "The connection service closed this registration; sign in and register again";
  EXPECT_EQ(log_in(ticket_of("Front desk"), "Back office"), closed);
  auto altered = ticket_of("Front desk");
  altered.public_key[31] ^= 1;
  EXPECT_EQ(log_in(altered, "Front desk"), closed);
  auto too_long = ticket_of("Front desk");
  too_long.signature.resize(1500, 255);
  EXPECT_EQ(log_in(too_long, "Front desk"), "Cannot encode delegated device authorization");
}

TEST_F(DeviceLogin, a_wrong_answer_of_the_service_has_its_sentence) {
  const std::string no_challenge = "Device challenge was not received, again";
  const std::string other_account = "The device authorization challenge does not match this account";
  const std::string not_verified = "The connection service did not verify this device ID, again";
  const struct {
    const char* fault;
    std::string expected;
  } cases[] = {
      {R"({"type":"device_challenge","members":{"type":"prewarm"}})", no_challenge},
      {R"({"type":"device_challenge","alter":["challenge","device",0]})", other_account},
      {R"({"type":"device_challenge","alter":["challenge","profile",15]})", other_account},
      {R"({"type":"device_challenge","alter":["challenge","tenant",7]})", other_account},
      {R"({"type":"device_challenge","alter":["challenge","connection_id"]})", other_account},
      {R"({"type":"device_challenge","alter":["challenge","generation"]})", other_account},
      {R"({"type":"device_challenge","withhold":true})", "Device authorization timed out, again"},
      {R"({"type":"ready","members":{"type":"prewarm"}})", not_verified},
      {R"({"type":"ready","alter":["host"]})", not_verified},
      {R"({"type":"ready","alter":["protocol"]})", not_verified},
      {R"({"type":"ready","withhold":true})", "Device registration timed out, again"},
  };
  const auto ticket = ticket_of("Front desk");
  for (const auto& [fault, expected] : cases) {
    control("connection_fault", fault);
    const bool is_silent = expected.find("timed out") != std::string::npos;
    const auto limits = is_silent ? DeviceLoginLimits{300ms, 200ms} : DeviceLoginLimits{};
    EXPECT_EQ(log_in(ticket, "Front desk", limits), expected) << fault;
  }
  EXPECT_EQ(DeviceLoginLimits().challenge, 20s);
  EXPECT_EQ(DeviceLoginLimits().ready, 6s);
}

TEST_F(DeviceLogin, a_ping_in_between_is_answered_and_changes_nothing) {
  control("connection_fault", R"({"type":"device_challenge","delay":300})");
  auto connection = connect();
  auto login = runtime_.spawn(log_in_device(connection, ticket_of("Front desk"), signer_of("Front desk")));
  control("send_frame", R"({"opcode":9,"text":"are you there"})");
  login.wait().value();
  EXPECT_EQ(json::write(control("pongs")).view(), R"(["are you there"])");
}

}  // namespace
}  // namespace zelto::registration
