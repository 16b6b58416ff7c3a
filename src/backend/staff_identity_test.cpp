#include "backend/staff_identity.hpp"

#include <fmt/format.h>

#include "backend/service_test.hpp"
#include "base/clock.hpp"
#include "base/encoding.hpp"

namespace zelto::backend {
namespace {

std::string token(std::string_view claims, std::string_view signature = "x") {
  return fmt::format("e30.{}.{}", to_base64(as_bytes(claims), Base64::url_unpadded), signature);
}

std::string claims(std::string_view members) {
  return fmt::format(R"({{"sub":"00000000-0000-4000-8000-00000000000a","more":{{}},{}}})", members);
}

TEST(AccessToken, counts_only_whole_current_and_signed_in) {
  const std::string sound = claims(R"("role":"authenticated","exp":1001)");
  const std::string fitting(16'000 - token(sound, "").size(), 'x');
  const std::pair<std::string, bool> cases[] = {
      {token(sound), true},
      {token(sound, fitting), true},
      {token(sound, fitting + "x"), false},
      {token(sound, ""), false},
      {token(sound) + ".x", false},
      {token(sound, "a+b"), false},
      {token(sound).substr(0, 20), false},
      {token(claims(R"("role":"authenticated","exp":1000)")), false},
      {token(claims(R"("role":"anon","exp":1001)")), false},
      {token("{}"), false},
      {"", false},
  };
  for (const auto& [text, counts] : cases) {
    EXPECT_EQ(read_access_token(text, 1000).has_value(), counts) << text.substr(0, 200);
  }
}

class Identity : public ServiceTest {
protected:
  std::string who(std::string_view email, bool allow_personal) {
    const SecretText token = services_.token_of(email);
    const auto identity = run(resolve_staff_identity(client_, token, allow_personal));
    if (!identity) return tell(identity);
    return identity->is_staff ? "staff" : identity->is_personal() ? "personal" : "member";
  }
};

TEST_F(Identity, people_are_told_apart) {
  const struct {
    const char* email;
    bool allow_personal;
    const char* expected;
  } cases[] = {
      {"ada@example.com", true, "staff"},    {"ada@example.com", false, "staff"},
      {"max@example.com", true, "member"},   {"pia@example.com", true, "personal"},
      {"pia@example.com", false, "refused"}, {"new@example.com", true, "refused"},
  };
  for (const auto& [email, allow_personal, expected] : cases) EXPECT_EQ(who(email, allow_personal), expected) << email;
}

TEST_F(Identity, is_asked_for_step_by_step) {
  who("max@example.com", true);
  std::vector<std::string> targets;
  for (const std::string& request : services_.requests()) targets.push_back(request.substr(0, request.find("\r\n")));
  EXPECT_EQ(targets,
            (std::vector<std::string>{
                "GET /auth/v1/user HTTP/1.1",
                "GET /rest/v1/rpc/remote_personal_account HTTP/1.1",
                "GET /rest/v1/users?auth_user_id=eq.a0000000-0000-4000-8000-000000000002&is_active=eq.true"
                "&select=id,auth_user_id,organization_id,is_active,role&limit=2 HTTP/1.1",
                "GET /rest/v1/organizations?id=eq.c0000000-0000-4000-8000-000000000001&select=id,is_active&limit=2"
                " HTTP/1.1",
            }));
}

/// A service that stumbles must not look like one that says no.
TEST_F(Identity, a_service_that_cannot_be_asked_refuses_nobody) {
  constexpr const char* paths[] = {"/auth/v1/user", "/rest/v1/rpc/remote_personal_account", "/rest/v1/users",
                                   "/rest/v1/organizations"};
  const std::pair<const char*, const char*> faults[] = {
      {R"({"silent":true})", "unreachable"}, {R"({"deliver":1,"cut":true})", "unreachable"},
      {R"({"status":503})", "unreachable"},  {R"({"status":408})", "unreachable"},
      {R"({"status":403})", "refused"},      {R"({"body":"<html>"})", "refused"},
  };
  for (const char* path : paths) {
    for (const auto& [fault, expected] : faults) {
      spoil(path, fault);
      EXPECT_EQ(who("max@example.com", true), expected) << path << " " << fault;
    }
  }
}

TEST_F(Identity, answers_must_fit_the_question) {
  constexpr const char* accounts = "/rest/v1/rpc/remote_personal_account";
  constexpr const char* users = "/rest/v1/users";
  constexpr const char* organizations = "/rest/v1/organizations";
  const auto rows = [](const std::string& row, int count = 1) {
    json::Value::Array list;
    for (int i = 0; i < count; ++i) list.push_back(json::read<json::Value>(row));
    return std::string(json::write(json::object({{"body", json::write(json::Value(list))}})).view());
  };
  const auto user = [&](std::string_view auth, std::string_view organization, std::string_view rest) {
    return fmt::format(R"({{"id":"{0}","auth_user_id":"a0000000-0000-4000-8000-{1}","organization_id":{2},{3}}})",
                       "b0000000-0000-4000-8000-000000000002", auth, organization, rest);
  };
  const std::string organization = R"("c0000000-0000-4000-8000-000000000001")";
  const std::string me = "000000000002";
  const struct {
    const char* path;
    std::string fault;
    const char* expected;
  } cases[] = {
      {"/auth/v1/user", R"({"body":"{\"id\":\"a0000000-0000-4000-8000-000000000001\"}"})", "refused"},
      {accounts, R"({"status":404})", "member"},
      {accounts, rows("{}"), "member"},
      {accounts, rows("{}", 2), "refused"},
      {accounts, rows(R"({"display_name":"Max"})"), "refused"},
      {accounts, rows(R"({"profile_id":"b0000000-0000-4000-8000-000000000002"})"), "refused"},
      {accounts, rows(R"({"profile_id":"00000000-0000-0000-0000-000000000000","display_name":"Max"})"), "refused"},
      {users, rows(user(me, organization, R"("is_active":true,"role":"admin")")), "member"},
      {users, rows(user(me, organization, R"("is_active":true,"role":"admin")"), 2), "refused"},
      {users, rows(user(me, organization, R"("is_active":true,"role":"guest")")), "refused"},
      {users, rows(user(me, organization, R"("is_active":false,"role":"user")")), "refused"},
      {users, rows(user("000000000001", organization, R"("is_active":true,"role":"user")")), "refused"},
      {users, rows(user(me, "null", R"("is_active":true,"role":"user")")), "refused"},
      {users, rows(user(me, "null", R"("is_active":true,"role":"agent")")), "refused"},  // signed in without a factor
      {organizations, rows(R"({"id":)" + organization + R"(,"is_active":false})"), "refused"},
      {organizations, rows(R"({"id":"c0000000-0000-4000-8000-000000000002","is_active":true})"), "refused"},
      {organizations, R"({"body":"[]"})", "refused"},
  };
  for (const auto& [path, fault, expected] : cases) {
    spoil(path, fault);
    EXPECT_EQ(who("max@example.com", true), expected) << fault;
  }
}

}  // namespace
}  // namespace zelto::backend
