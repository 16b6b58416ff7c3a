#include "sign_in.hpp"

// What each family of commands says when its service does not do what it should.
namespace zelto::test {
namespace {

struct Family {
  const char* command;
  const char* arguments;
  const char* path;
  std::size_t largest_answer;
  const char* sound_answer;
  std::string refused;      // HTTP 503
  std::string unreachable;  // silence, half an answer, or one that is too large
  std::string unreadable;
};

Family with_one_sentence(const char* command, const char* arguments, const char* path, std::size_t largest_answer,
                         const char* sound_answer, std::string sentence) {
  return {command, arguments, path, largest_answer, sound_answer, sentence, sentence, sentence};
}

const std::string unavailable = "Zelto Remote is unavailable. Please try again.";
const std::string offline = R"({"status":0,"hint":"offline","message":")" + unavailable + "\"}";
constexpr const char* tenant = R"({"tenant":"e0000000-0000-4000-8000-000000000001"})";

const Family families[] = {
    {"saas_groups", tenant, "/rest/v1/rpc/remote_saas_groups", 33'554'432, "[]", "The request was refused", unavailable,
     unavailable},
    {"saas_session_report", tenant, "/rest/v1/rpc/remote_saas_session_report", 33'554'432, "[]",
     "The request was refused", unavailable, unavailable},
    {"remote_admin_devices", "{}", "/rest/v1/rpc/remote_admin_devices", 33'554'432, "[]",
     R"({"status":503,"hint":"refused","message":"The request was refused"})", offline,
     R"({"status":200,"hint":"refused","message":"Unexpected answer from the service"})"},
    with_one_sentence("remote_devices", "{}", "/rest/v1/remote_device_enrollments", 65'536, "[]",
                      "The enrolled device directory is unavailable for this account"),
    with_one_sentence("enrollment_devices", "{}", "/rest/v1/devices", 65'536, "[]",
                      "Device enrollment records are unavailable for this account"),
    with_one_sentence("rollout_list", R"({"company":"c0000000-0000-4000-8000-000000000001"})",
                      "/rest/v1/rpc/remote_rollout_tokens", 65'536, "[]", "Rollout tokens are unavailable"),
    with_one_sentence("staff_device_settings", R"({"device":"d0000000-0000-4000-8000-000000000001"})",
                      "/rest/v1/rpc/remote_staff_device_settings", 33'554'432,
                      R"({"name":"","updated_at":"","current_company":"","companies":[]})",
                      "The company device settings are unavailable"),
    with_one_sentence(
        "save_connected_device", R"({"connection_id":200000001,"device_name":"D","company_name":"C","user_name":"U"})",
        "/rest/v1/rpc/remote_save_connected_device", 65'536, "{}", "The device could not be saved. Please try again."),
    with_one_sentence("meeting_create", "{}", "/meet/api/rooms", 1'048'576,
                      R"({"room":"ab12-cd34-ef56","host":"https://localhost:9443/meet/#x"})",
                      "The meeting could not be started"),
};

class Outage : public SignIn {
protected:
  Outage() {
    EXPECT_EQ(sign_in("ada@example.com"), "mfa_required");
    ask("account_verify", R"({"factor":"f0000000-0000-4000-8000-000000000001","code":"246810"})");
  }

  Result call_spoiled(const Family& family, json::Value fault) {
    fault.object()->emplace("unheard", true);
    spoil(family.path, json::write(fault));
    return call(family.command, family.arguments);
  }
};

TEST_F(Outage, has_a_sentence_for_each_family) {
  for (const Family& family : families) {
    const json::Value largest = family.largest_answer;
    const json::Value too_large = family.largest_answer + 1;
    const std::pair<json::Value, std::string> cases[] = {
        {json::object({{"status", 503}}), family.refused},
        {json::object({{"deliver", 1}, {"cut", true}}), family.unreachable},
        {json::object({{"body", "<html>Sign in to this network</html>"}}), family.unreadable},
        {json::object({{"body", family.sound_answer}, {"size", too_large}}), family.unreachable},
        {json::object({{"body", family.sound_answer}, {"size", too_large}, {"unannounced", true}}), family.unreachable},
    };
    for (const auto& [fault, sentence] : cases) {
      EXPECT_EQ(call_spoiled(family, fault), Result(1, sentence)) << family.command << json::write(fault).view();
    }
    EXPECT_EQ(call_spoiled(family, json::object({{"body", family.sound_answer}, {"size", largest}})).first, 0)
        << family.command;
  }
}

TEST_F(Outage, keeps_nobody_waiting) {
  std::vector<std::thread> calls;
  const auto begin = std::chrono::steady_clock::now();
  for (const Family& family : families) {
    if (family.command == std::string("meeting_create")) continue;  // waits for 15 s
    spoil(family.path, R"({"silent":true})");
    calls.emplace_back([&] { EXPECT_EQ(call(family.command, family.arguments), Result(1, family.unreachable)); });
  }
  for (std::thread& each : calls) each.join();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8));
}

}  // namespace
}  // namespace zelto::test
