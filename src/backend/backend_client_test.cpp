#include "backend/backend_client.hpp"

#include <fmt/format.h>

#include "backend/company_records.hpp"
#include "backend/device_admin_records.hpp"
#include "backend/service_test.hpp"

namespace zelto::backend {
namespace {

using namespace std::chrono_literals;

constexpr const char* unavailable = "Zelto Remote is unavailable. Please try again.";

/// What a call of the company administration ends with.
async::Awaitable<std::string> call(const BackendClient& client, std::optional<std::string_view> token) {
  try {
    const auto tenants =
        co_await rest_rpc(client, token, "remote_saas_my_tenants", json::object({}), decode_saas_tenant_rows);
    co_return fmt::format("{} rows", tenants.size());
  } catch (const SaasError& error) {
    co_return fmt::format("{} {} {}", error.status, error.code.value_or("-"), error.what());
  }
}

async::Awaitable<std::string> call_admin(const BackendClient& client, std::string_view token) {
  try {
    const json::Value arguments = json::object({{"search", nullptr}, {"company", nullptr}});
    const auto devices = co_await admin_rpc(client, token, "remote_admin_devices", arguments, decode_admin_device_rows);
    co_return fmt::format("{} rows", devices.size());
  } catch (const AdminError& error) {
    co_return error.what();
  }
}

class Client : public ServiceTest {
protected:
  SecretText token_ = services_.token_of("max@example.com");
};

TEST_F(Client, requests_have_one_frame) {
  run(call(client_, token_));
  run(call(client_, std::nullopt));
  run(call_admin(client_, token_));
  run(get_backend_json(client_, "/rest/v1/devices?id=eq.%5Cx&select=id,name!(a)", token_, decode_json_value));

  const auto head = [&](std::string_view request, std::string_view bearer) {
    return fmt::format("{} HTTP/1.1\r\nHost: localhost:9443\r\napikey: {}\r\nAuthorization: Bearer {}\r\n", request,
                       client_.api_key.view(), bearer);
  };
  const auto body = [](std::string_view text) {
    return fmt::format("Content-Type: application/json\r\nContent-Length: {}\r\n\r\n{}", text.size(), text);
  };
  EXPECT_EQ(services_.requests(),
            (std::vector<std::string>{
                head("POST /rest/v1/rpc/remote_saas_my_tenants", token_) + body("{}"),
                head("POST /rest/v1/rpc/remote_saas_my_tenants", client_.api_key) + body("{}"),
                head("POST /rest/v1/rpc/remote_admin_devices", token_) + body(R"({"company":null,"search":null})"),
                head("GET /rest/v1/devices?id=eq.%5Cx&select=id,name!(a)", token_) + "\r\n",
            }));
}

/// Each fault with what the company administration, the device administration and a plain question make of it.
TEST_F(Client, each_fault_has_its_sentence) {
  const std::string offline = fmt::format(R"({{"status":0,"hint":"offline","message":"{}"}})", unavailable);
  const std::string no_answer = fmt::format("0 - {}", unavailable);
  const auto admin = [](int status, std::string_view hint, std::string_view message) {
    return fmt::format(R"({{"status":{},"hint":"{}","message":"{}"}})", status, hint, message);
  };
  constexpr const char* refusal = "The request was refused";
  constexpr const char* unexpected = "Unexpected answer from the service";
  const std::string row = R"(\"device_id\":\"00000000-0000-4000-8000-00000000000a\")";
  const struct {
    std::string fault, company, device, question;
  } cases[] = {
      {"{}", "1 rows", "2 rows", "answered"},
      {R"({"status":299})", "1 rows", "2 rows", "answered"},
      {R"({"silent":true})", no_answer, offline, "unreachable"},
      {R"({"deliver":3,"cut":true})", no_answer, offline, "unreachable"},
      {R"({"status":302,"body":""})", "302 - The request was refused", admin(302, "refused", refusal), "refused"},
      {R"({"status":401,"body":"{\"code\":\"PGRST301\",\"message\":\" JWT expired\",\"hint\":null}"})",
       "401 PGRST301  JWT expired", admin(401, "session_expired", " JWT expired"), "refused"},
      {R"({"status":409,"body":"{\"code\":\"no_such\",\"hint\":\"busy_now\",\"message\":\"  \"}"})",
       "409 - The request was refused", admin(409, "busy_now", refusal), "refused"},
      {R"({"status":429,"body":""})", "429 - The request was refused", admin(429, "refused", refusal), "unreachable"},
      {R"({"status":503,"body":"<html></html>"})", "503 - The request was refused", admin(503, "refused", refusal),
       "unreachable"},
      {R"({"body":"<html></html>"})", no_answer, admin(200, "refused", unexpected), "refused"},
      {R"({"body":"[{)" + row + "," + row + R"(}]"})", no_answer, admin(200, "refused", unexpected), "answered"},
      {R"({"size":65536})", "1 rows", "2 rows", "answered"},
      {R"({"size":65537})", "1 rows", "2 rows", "refused"},
      {R"({"size":1048576,"unannounced":true})", "1 rows", "2 rows", "refused"},
      {R"({"size":1048577,"unannounced":true})", no_answer, "2 rows", "refused"},
      {R"({"size":4194304})", no_answer, "2 rows", "refused"},
      {R"({"size":4194305})", no_answer, offline, "refused"},
      {R"({"size":4194305,"status":500})", no_answer, offline, "unreachable"},
  };
  for (const auto& [fault, company, device, question] : cases) {
    spoil("/rest/v1/rpc/remote_saas_my_tenants", fault);
    EXPECT_EQ(run(call(client_, token_)), company) << fault;
    spoil("/rest/v1/rpc/remote_admin_devices", fault);
    EXPECT_EQ(run(call_admin(client_, token_)), device) << fault;
    spoil("/auth/v1/settings", fault);
    EXPECT_EQ(tell(run(get_backend_json(client_, "/auth/v1/settings", token_, decode_json_value))), question) << fault;
  }
}

TEST_F(Client, services_have_four_seconds_to_answer) {
  const BackendClient client = new_client();
  for (const char* path : {"/rest/v1/rpc/remote_saas_my_tenants", "/rest/v1/rpc/remote_admin_devices"}) {
    spoil(path, R"({"silent":true})");
  }
  const Instant start = SteadyClock::now();
  auto first = runtime_.spawn(call(client, token_));
  auto second = runtime_.spawn(call_admin(client, token_));
  EXPECT_EQ(first.wait().value(), fmt::format("0 - {}", unavailable));
  second.wait();
  const Duration waited = SteadyClock::now() - start;
  EXPECT_GE(waited, 4s);
  EXPECT_LT(waited, 6s);
}

TEST(Refusals, keep_what_is_fit_to_show) {
  const auto message = [](const std::string& text) {
    return json::write(json::object({{"message", text}, {"code", "abcdefgh"}, {"hint", text}}));
  };
  std::string longest;
  for (int i = 0; i < 300; ++i) longest += "\xc3\xa4";
  EXPECT_EQ(saas_refusal(400, message(longest + "b").bytes()).what(), longest);
  EXPECT_EQ(saas_refusal(400, message("a").bytes()).code, "abcdefgh");

  const std::pair<std::string, std::string> hints[] = {{std::string(40, 'a'), std::string(40, 'a')},
                                                       {std::string(41, 'a'), "device_not_found"},
                                                       {"Not_admin", "device_not_found"},
                                                       {"", "device_not_found"}};
  for (const auto& [hint, code] : hints) EXPECT_EQ(admin_refusal(404, message(hint).bytes()).code, code);
}

}  // namespace
}  // namespace zelto::backend
