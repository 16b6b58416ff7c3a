#include <spawn.h>
#include <sys/wait.h>

#include <csignal>

#include "sign_in.hpp"

// A computer leaves for good, whatever happens meanwhile.
namespace zelto::test {
namespace {

constexpr const char* removal = "/rest/v1/rpc/remote_device_self_remove";
constexpr const char* tenant = "e0000000-0000-4000-8000-000000000001";

class Leaving : public SignIn {
protected:
  /// Makes this computer one of Max's company, and gives the arguments by which it can leave without him.
  std::string join_company() const {
    EXPECT_EQ(sign_in("max@example.com"), "authenticated");
    ask("open_device_identity", R"({"create":true})");
    const auto made = json::read<json::Value>(
        ask("saas_add_this_device", fmt::format(R"({{"tenant":"{}","name":"Reception"}})", tenant)));
    const auto registration = json::object(
        {{"device", made["device_id"]}, {"connection_id", made["connection_id"]}, {"generation", made["generation"]}});
    return std::string(json::write(json::object({{"confirmed", true}, {"registration", registration}})).view());
  }

  /// Whether the service still knows the computer that joined last.
  bool is_enrolled() const {
    const auto devices =
        json::read<json::Value>(ask("saas_devices", fmt::format(R"({{"tenant":"{}","search":"recep"}})", tenant)));
    return !*devices.array()->back()["revoked"].boolean();
  }

  std::string leave() const { return ask("device_self_remove", R"({"confirmed":true})"); }
  std::string flush() const { return ask("device_self_remove_flush"); }
  std::string is_pending() const { return ask("device_removal_pending"); }
  void break_service() {
    control("fault", json::object({{"unheard", true}, {"silent", true}, {"cut", true}, {"times", 1000}}));
  }
};

TEST_F(Leaving, outlasts_the_application_and_an_outage) {
  const std::string arguments = join_company();
  requests();
  spoil(removal, R"({"unheard":true,"silent":true})");
  std::string words[] = {ZELTO_ONE_COMMAND, folder_.string(), "device_self_remove", arguments};
  char* const line[] = {words[0].data(), words[1].data(), words[2].data(), words[3].data(), nullptr};
  pid_t application = 0;
  ASSERT_EQ(::posix_spawn(&application, line[0], nullptr, nullptr, line, environ), 0);
  while (requests().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  ::kill(application, SIGKILL);
  ::waitpid(application, nullptr, 0);

  start_again();
  EXPECT_EQ(is_pending(), "true");
  break_service();
  EXPECT_EQ(flush(), R"("queued")");
  EXPECT_EQ(ask("device_self_remove", arguments), R"("queued")");
  control("mend");
  EXPECT_EQ(settled_phase(), "authenticated");
  EXPECT_TRUE(is_enrolled());
  EXPECT_EQ(flush(), R"("removed")");
  EXPECT_FALSE(is_enrolled());
  EXPECT_EQ(flush(), "null");
  EXPECT_EQ(is_pending(), "false");
}

TEST_F(Leaving, finds_out_by_itself_as_what_it_is_registered) {
  join_company();
  EXPECT_EQ(leave(), R"("removed")");
  EXPECT_FALSE(is_enrolled());
  EXPECT_EQ(leave(), "This computer has no Zelto Remote registration to remove");
  join_company();
  join_company();
  EXPECT_EQ(leave(), R"("removed")") << "though it was added twice";
  EXPECT_EQ(leave(), "This computer has no Zelto Remote registration to remove");
  join_company();
  join_company();
  for (const char* fault : {R"({"delay":1})", R"({"delay":1})", R"({"status":503})"}) {
    spoil("/rest/v1/remote_device_enrollments", fault);
  }
  EXPECT_EQ(leave(), "One registration of this computer was removed, but it may have another: please try again");
  EXPECT_EQ(leave(), R"("removed")");
  EXPECT_FALSE(is_enrolled());
  break_service();
  EXPECT_EQ(leave(), "This computer's registration is unavailable");
}

TEST_F(Leaving, is_signed_as_the_personal_account_knows_the_computer) {
  EXPECT_EQ(sign_in("pia@example.com"), "authenticated");
  EXPECT_EQ(leave(), "No saved device identity. Choose Create device identity to generate one locally.");
  EXPECT_EQ(call("register_personal_device", R"({"name":"Desk"})").first, 0);
  spoil(removal, R"({"unheard":true,"status":503})");
  EXPECT_EQ(leave(), R"("queued")");
  start_again();
  EXPECT_EQ(is_pending(), "true");
  EXPECT_EQ(flush(), R"("removed")");
  EXPECT_EQ(settled_phase(), "authenticated");
  EXPECT_EQ(ask("remote_devices").find("Desk"), std::string::npos);
}

TEST_F(Leaving, gives_up_only_when_the_service_says_no) {
  const std::string arguments = join_company();
  const std::pair<const char*, std::string> cases[] = {
      {R"({"status":429})", R"("queued")"},
      {R"({"body":"<html>"})", R"("queued")"},
      {R"({"status":403,"body":"{\"message\":\"Not this one\"}"})", "Not this one"},
  };
  for (const auto& [fault, answer] : cases) {
    spoil(removal, fault);
    EXPECT_EQ(ask("device_self_remove", arguments), answer) << fault;
    EXPECT_EQ(is_pending(), answer.starts_with('"') ? "true" : "false") << fault;
  }
  for (const char* content : {"{", "[]", R"({"device":"x"})"}) {
    std::ofstream(folder_ / "pending-self-removal.json") << content;
    EXPECT_EQ(flush(), "null");
    EXPECT_EQ(is_pending(), "false");
  }
}

TEST_F(Leaving, keeps_a_request_when_an_older_one_is_answered_late) {
  const std::string arguments = join_company();
  spoil(removal, R"({"delay":300})");
  spoil(removal, R"({"status":503})");
  requests();
  std::thread first([&] { EXPECT_EQ(ask("device_self_remove", arguments), R"("removed")"); });
  while (requests().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_EQ(ask("device_self_remove", arguments), R"("queued")");
  first.join();
  EXPECT_EQ(is_pending(), "true");
}

}  // namespace
}  // namespace zelto::test
