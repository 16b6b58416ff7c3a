#include "backend/enrolling.hpp"

#include "backend/device_directory.hpp"
#include "backend/service_test.hpp"

namespace zelto::backend {
namespace {

class Enrolling : public ServiceTest {
protected:
  const PublicKey key_ = SigningKey::generate().public_key();
};

using PersonalRegistration = Enrolling;

TEST_F(PersonalRegistration, counts_only_when_the_list_shows_it) {
  const SecretText pia = services_.token_of("pia@example.com");
  const auto enroll = [&](std::string_view token, std::string_view name, const PublicKey& key) {
    return run(rpc_remote_register_personal_device(client_, token, name, "windows", key));
  };
  const auto first = enroll(pia, " Desk ", key_);
  ASSERT_TRUE(first);
  EXPECT_EQ(run(lookup_personal_devices(client_, pia, *first, true)), key_);
  EXPECT_EQ(enroll(pia, "Desk", key_), first) << "a computer keeps its number";

  constexpr const char* procedure = "/rest/v1/rpc/remote_register_personal_device";
  constexpr const char* list = "/rest/v1/rpc/remote_personal_devices";
  const std::tuple<const char*, const char*, std::string> faults[] = {
      {procedure, R"({"body":"300000001"})", "refused"},  // a device with another key
      {procedure, R"({"body":"-1"})", "refused"},
      {procedure, R"({"status":503})", "unreachable"},
      {list, R"({"body":"[]"})", "refused"},
      {list, R"({"silent":true,"cut":true})", "unreachable"},
  };
  for (const auto& [path, fault, expected] : faults) {
    spoil(path, fault);
    EXPECT_EQ(tell(enroll(pia, "Desk", SigningKey::generate().public_key())), expected) << path << fault;
  }

  services_.requests();
  EXPECT_EQ(tell(enroll(pia, " ", key_)), "refused");
  EXPECT_EQ(tell(enroll(pia, std::string(81, 'a'), key_)), "refused");
  EXPECT_EQ(tell(enroll(pia, "Desk", PublicKey{1})), "refused");
  EXPECT_TRUE(services_.requests().empty());
  EXPECT_EQ(tell(enroll(services_.token_of("ada@example.com"), "Desk", key_)), "refused");
  EXPECT_EQ(tell(enroll(services_.token_of("max@example.com"), "Desk", key_)), "refused");
}

using CompanyEnrollment = Enrolling;

TEST_F(CompanyEnrollment, counts_only_when_the_service_holds_the_key) {
  const SecretText ada = services_.token_of("ada@example.com");
  const auto new_device = [&] {
    const Uuid company = *Uuid::parse("c0000000-0000-4000-8000-000000000001");
    return run(rpc_remote_add_device(client_, ada, company, "Desk", "windows")).value();
  };
  const auto enroll = [&](std::string_view token, Uuid device) {
    return run(rpc_remote_enroll_device(client_, token, {}, device, key_));
  };
  const Uuid device = new_device();
  const auto enrollment = enroll(ada, device);
  ASSERT_TRUE(enrollment);
  EXPECT_EQ(enrollment->key, key_);
  EXPECT_EQ(tell(enroll(ada, device)), "refused") << "a key in force is never replaced";

  constexpr const char* procedure = "/rest/v1/rpc/remote_enroll_device";
  constexpr const char* table = "/rest/v1/remote_device_enrollments";
  const std::pair<const char*, const char*> faults[] = {
      {procedure, R"({"alter":0})"}, {procedure, R"({"body":"null"})"}, {table, R"({"body":"[]"})"}};
  for (const auto& [path, fault] : faults) {
    spoil(path, fault);
    EXPECT_EQ(tell(enroll(ada, new_device())), "refused") << path << fault;
  }
  EXPECT_EQ(tell(enroll(services_.token_of("max@example.com"), new_device())), "refused");
  EXPECT_EQ(tell(enroll(ada, {})), "refused");

  const async::StopFlag stop;
  stop.raise();
  services_.requests();
  EXPECT_EQ(tell(run(rpc_remote_enroll_device(client_, ada, stop, device, key_))), "refused");
  EXPECT_TRUE(services_.requests().empty());
}

}  // namespace
}  // namespace zelto::backend
