// Whatever somebody does, and however the line breaks, at any message between two computers: it ends this one session.

#include <functional>

#include "registration/road_test.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::Phase;

class Interruptions : public RoadTest {
protected:
  Interruptions() {
    for (Computer* computer : {&host, &viewer, &other}) computer->go_online();
    for (Computer* computer : {&host, &viewer, &other}) expect(*computer, "ready");
    control("hold_sessions", R"({"milliseconds":1000})");
    // Goes on through everything that follows.
    viewer.request(laptop);
    expect(other, "incoming");
    other.decide(true);
    EXPECT_TRUE(eventually([&] { return other_goes_on(); }));
  }

  bool other_goes_on() {
    const auto sessions = viewer.status().sessions;
    return !sessions.empty() && sessions[0].phase == Phase::active && other.status().phase == Phase::active;
  }

  bool is_running() {
    const auto sessions = viewer.status().sessions;
    return sessions.size() == 2 && sessions[1].phase == Phase::active && host.status().phase == Phase::active;
  }

  /// Brings the two as far as so many messages of the service take them. False when they had met by then.
  bool go_as_far_as(int messages) {
    control("let_pass", fmt::format(R"({{"count":{}}})", messages));
    session_ = viewer.request(front_desk);
    const bool is_held = eventually([&] {
      if (host.status().phase == Phase::incoming) host.decide(true);
      return is_running() || !control("waiting_messages").array()->empty();
    });
    EXPECT_TRUE(is_held);
    return !is_running();
  }

  /// Both know the end, and may begin anew. When they found each other in spite of everything, that is the end.
  void expect_end(const std::string& name) {
    control("let_pass");
    const bool is_over = eventually([&] {
      hurry(viewer);
      hurry(host);
      if (is_running() && !viewer.status().reconnecting) close_viewer();
      return control("sessions") == json::Value(1) && viewer.status().sessions.size() == 1 && other_goes_on() &&
             !viewer.status().reconnecting && host.status().phase == Phase::ready;
    });
    EXPECT_TRUE(is_over) << name << "\nhost: " << json::write(host.status()).view()
                         << "\nviewer: " << json::write(viewer.status()).view();
  }

  void close_viewer() { viewer.close(session_); }
  void close_host() {
    if (!host.status().session) {  // not asked yet
      control("let_pass");
      expect(host, "incoming");
    }
    if (host.status().phase == Phase::incoming) {
      host.decide(false);
    } else {
      host.close(host.status().session.value());
    }
  }

  Computer host{*this, "Front desk", "max@example.com"};
  Computer viewer{*this, "Back office", "ada@example.com"};
  Computer other{*this, "Pia's laptop", "pia@example.com"};
  Uuid session_;
};

TEST_F(Interruptions, end_one_session_and_leave_the_others_alone) {
  const std::pair<const char*, std::function<void()>> interruptions[] = {
      {"the viewer closes", [&] { close_viewer(); }},
      {"the host closes", [&] { close_host(); }},
      {"the viewer's line breaks", [&] { control("cut", R"({"host":200000002})"); }},
      {"the host's line breaks", [&] { control("cut", R"({"host":200000001})"); }},
  };
  for (const auto& [name, interrupt] : interruptions) {
    int messages = 0;
    for (; go_as_far_as(messages); ++messages) {
      const std::string where =
          fmt::format("{} before {} ({})", name, json::write(control("waiting_messages")).view(), messages);
      interrupt();
      expect_end(where);
      if (HasFailure()) return;
    }
    EXPECT_GE(messages, 6);
    close_viewer();
    expect_end(name);
  }
}

TEST_F(Interruptions, by_messages_that_cannot_be_true_leave_the_others_alone) {
  const auto meet = [&] {
    session_ = viewer.request(front_desk);
    expect(host, "incoming");
    host.decide(true);
  };
  const auto somebody_else_asks = [&] { host.request(back_office); };
  const std::pair<const char*, std::function<void()>> cases[] = {
      {R"({"type":"accepted","alter":["host_identity","signature",63],"times":2})", meet},
      {R"({"type":"ice","members":{"lease":{"expires_at":0,"servers":[]}},"times":4})", meet},
      {R"({"type":"consent","alter":["requester_identity","signature",9]})", somebody_else_asks},
  };
  for (const auto& [fault, begin] : cases) {
    control("connection_fault", fault);
    begin();
    EXPECT_TRUE(eventually([&] { return control("sessions") == json::Value(1); })) << fault;
    control("clear_connection_faults");
    expect_end(fault);
  }

  meet();
  EXPECT_TRUE(eventually([&] { return is_running(); }));
  const json::Value changed = control("ticket", R"({"device":"Front desk","email":"ada@example.com"})");
  control("say", fmt::format(R"({{"host":200000002,"message":{{"type":"peer_renewed","session":"{}","identity":{}}}}})",
                             host.status().session->text(), json::write(changed).view()));
  EXPECT_TRUE(eventually([&] { return !is_running(); })) << "there is somebody else now";
  expect_end("another account");
}

TEST_F(Interruptions, do_not_come_from_messages_that_are_said_twice) {
  for (const char* type : {"requested", "consent", "accepted", "ice"}) {
    control("connection_fault", fmt::format(R"({{"type":"{}","repeat":2,"times":4}})", type));
    session_ = viewer.request(front_desk);
    expect(host, "incoming");
    host.decide(true);
    ASSERT_TRUE(eventually([&] { return is_running(); })) << type;
    control("clear_connection_faults");
    close_viewer();
    expect_end(type);
  }
  control("say", R"({"host":200000002,"message":{"type":"renewed","expires_at":4000000000}})");
  expect_end("renewed");
}

TEST_F(Interruptions, by_what_nobody_waits_for_any_more_leave_the_others_alone) {
  control("hold_sessions", R"({"milliseconds":60000})");
  viewer.request(front_desk);
  expect(host, "incoming");
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000002})");  // and the question is forgotten there
  host.decide(true);
  control("connection_open", R"({"open":true})");
  EXPECT_TRUE(eventually([&] { return viewer.status().message == "Reconnected; the session continues"; }));
  expect(host, "ready");
  EXPECT_TRUE(other_goes_on());

  control("say", R"({"host":200000002,"message":{"type":"error","code":"unavailable"}})");
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  EXPECT_TRUE(eventually([&] { return !viewer.status().reconnecting; }));
  EXPECT_TRUE(other_goes_on());
}

class SpoiledMessages : public RoadTest {
protected:
  SpoiledMessages() {
    control("hold_sessions", R"({"milliseconds":300})");
    for (Computer* computer : {&host, &viewer}) computer->go_online();
    expect_online();
  }

  void expect_online() {
    const bool are_online = eventually([&] {
      hurry(viewer);
      hurry(host);
      return control("sessions") == json::Value(0) && host.phases() == "ready" && viewer.phases() == "ready";
    });
    EXPECT_TRUE(are_online) << host.phases() << ": " << host.status().message << "\n"
                            << viewer.phases() << ": " << viewer.status().message;
  }

  /// Goes as far as the road leads. True when the two have found each other.
  bool try_to_meet(Duration patience) {
    const int before = host.peers->launched + viewer.peers->launched;
    viewer.request(front_desk);
    for (const Instant end = SteadyClock::now() + patience; SteadyClock::now() < end;) {
      const session::EngineStatus status = host.status();
      if (status.phase == Phase::incoming) host.decide(true);
      if (status.phase == Phase::active && viewer.phases() == "active: active") return true;
    }
    launched = host.peers->launched + viewer.peers->launched - before;
    return false;
  }

  /// Ends whatever is left, as an impatient person would.
  void give_up() {
    for (const auto& session : viewer.status().sessions) {
      if (session.phase != Phase::closing) viewer.close(session.id);
    }
  }

  int launched = 0;
  Computer host{*this, "Front desk", "max@example.com"};
  Computer viewer{*this, "Back office", "max@example.com"};
};

TEST_F(SpoiledMessages, launch_nothing_unsound_and_leave_the_computers_online) {
  enum Outcome { meet, nobody, one_side, at_most_one_side, any };
  const std::tuple<const char*, Outcome> cases[] = {
      {R"("type":"requested","withhold":true)", at_most_one_side},  // the viewer ends what it does not know
      {R"("type":"consent","withhold":true)", nobody},
      {R"("type":"accepted","withhold":true)", one_side},
      {R"("type":"ice","withhold":true,"times":2)", nobody},
      {R"("type":"signal","withhold":true)", any},
      {R"("type":"requested","repeat":2)", meet},
      {R"("type":"consent","repeat":2)", meet},
      {R"("type":"accepted","repeat":2)", any},
      {R"("type":"ice","repeat":2)", any},
      {R"("type":"requested","delay":100)", any},
      {R"("type":"consent","delay":100)", meet},
      {R"("type":"accepted","delay":100)", any},
      {R"("type":"ice","delay":100)", meet},
      {R"("type":"consent","alter":["requester_connection"])", nobody},
      {R"("type":"consent","alter":["requester_identity","signature",9])", nobody},
      {R"("type":"consent","alter":["requester_identity","public_key",0])", nobody},
      {R"("type":"consent","alter":["requester_identity","identity","profile",3])", nobody},
      {R"("type":"accepted","alter":["nonce",31],"times":2)", any},
      {R"("type":"accepted","alter":["controller_identity","public_key",0],"times":2)", nobody},
      {R"("type":"accepted","alter":["controller_identity","expires_at"],"times":2)", nobody},
      {R"("type":"accepted","alter":["host_identity","public_key",0],"times":2)", nobody},
      {R"("type":"accepted","alter":["host_identity","signature",63],"times":2)", nobody},
      {R"("type":"accepted","members":{"host_identity":null},"times":2)", nobody},
      {R"("type":"ice","members":{"lease":{"expires_at":0,"servers":[]}},"times":4)", nobody},
      {R"("type":"signal","members":{"payload":{"kind":"offer","value":"v=0"}},"times":2)", any},
  };
  for (const auto& [fault, expected] : cases) {
    control("connection_fault", "{" + std::string(fault) + "}");
    const bool have_met = try_to_meet(expected == meet ? 10s : 250ms);
    if (expected != any) {
      EXPECT_EQ(have_met, expected == meet) << fault;
    }
    if (expected == nobody) {
      EXPECT_EQ(launched, 0) << fault;
    }
    if (expected == one_side) {
      EXPECT_EQ(launched, 1) << fault;
    }
    if (expected == at_most_one_side) {
      EXPECT_LE(launched, 1) << fault;
    }
    control("clear_connection_faults");
    give_up();
    expect_online();
    if (HasFailure()) FAIL() << fault;
  }
  EXPECT_TRUE(try_to_meet(10s));
}

}  // namespace
}  // namespace zelto::registration
