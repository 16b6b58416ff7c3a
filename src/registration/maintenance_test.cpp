#include <gmock/gmock.h>

#include "registration/road_test.hpp"
#include "session/maintenance_agent.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

class PlayedAgent : public session::MaintenanceAgent {
public:
  void accept_agent_command(wire::AgentCommand command, const session::CommandedComputer& computer) override {
    accepted.update([&](auto& list) { list.emplace_back(std::move(command), computer); });
  }
  async::Awaitable<> report(session::EngineCore, session::RegistrationQueue) override { co_return; }

  async::Cell<std::vector<std::pair<wire::AgentCommand, session::CommandedComputer>>> accepted;
};

class Maintenance : public RoadTest {
protected:
  Maintenance() {
    desk.registration.core.agent = agent;
    desk.go_online();
    expect_said("app_version");
  }

  /// Waits until the service has heard this.
  void expect_said(std::string_view words) {
    std::string all;
    const auto is_said = [&] {
      all += json::write(control("connection_messages")).view();
      return all.find(words) != all.npos;
    };
    EXPECT_TRUE(eventually(is_said)) << words;
  }

  void report() {
    desk.post(session::command::AgentReport{std::nullopt, session::DepartedResult(slot)});
    expect_said("\"done\"");
  }

  void lose_line() {
    desk.registration.core.account->clock.skip(5s);  // a registration that ends sooner is no good one
    control("cut");
    expect_said("app_version");
  }

  Computer desk{*this, "Front desk", "max@example.com"};
  const std::shared_ptr<PlayedAgent> agent = std::make_shared<PlayedAgent>();
  const std::shared_ptr<session::MaintenanceResultSlot> slot = std::make_shared<session::MaintenanceResultSlot>();
};

TEST_F(Maintenance, commands_reach_the_agent_with_the_registration_they_came_by) {
  desk.change([](session::EngineSharedState& shared) { shared.status.unattended_enabled = true; });
  control("say", R"({"host":200000001,"message":{"type":"agent","command":null}})");
  const json::Value command = control("maintenance_command", R"({"host":200000001,"script":"true"})");
  const auto message = json::object({{"type", "agent"}, {"command", command}});
  services_.control("say", json::object({{"host", front_desk}, {"message", message}}));
  EXPECT_TRUE(eventually([&] { return !agent->accepted.get().empty(); }));
  const auto accepted = agent->accepted.get();
  ASSERT_EQ(accepted.size(), 1u);
  EXPECT_EQ(json::to_value(accepted[0].first), command);
  EXPECT_EQ(accepted[0].second.device, ticket_of("Front desk").identity.device);
  EXPECT_EQ(accepted[0].second.connection_id, front_desk);
  EXPECT_TRUE(accepted[0].second.unattended_access);
}

TEST_F(Maintenance, a_result_comes_back_while_it_may_be_lost_with_the_line) {
  const wire::AgentResult result{Uuid::random(), 0, "done"};
  slot->put(result);
  report();
  lose_line();
  EXPECT_EQ(slot->take(), result);

  slot->put(result);
  report();
  std::this_thread::sleep_for(25s);  // by then a ping was answered
  lose_line();
  EXPECT_EQ(slot->take(), std::nullopt);
}

TEST_F(Maintenance, a_result_comes_back_when_the_service_talked_but_did_not_listen) {
  const wire::AgentResult result{Uuid::random(), 0, "done"};
  slot->put(result);
  control("stop_reading", R"({"host":200000001})");
  desk.post(session::command::AgentReport{std::nullopt, session::DepartedResult(slot)});
  std::this_thread::sleep_for(25s);  // by then a ping was sent
  control("say", R"({"host":200000001,"message":{"type":"agent","command":null}})");
  std::this_thread::sleep_for(1s);
  lose_line();
  EXPECT_EQ(slot->take(), result);
}

}  // namespace
}  // namespace zelto::registration
