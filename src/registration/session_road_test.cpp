#include <fmt/format.h>

#include "registration/road_test.hpp"
#include "session/invitation_answer.hpp"
#include "session/session_requests.hpp"
#include "session/stop_session.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::Phase;

class SessionRoad : public RoadTest {
protected:
  SessionRoad() {
    host.go_online();
    viewer.go_online();
    eventually([&] { return shows(host, "ready") && shows(viewer, "ready"); });
  }

  /// The phase of the computer and those of the sessions that it asked for: "ready: active".
  static std::string phases(Computer& computer) {
    const session::EngineStatus status = computer.status();
    std::string text(json::word_of(status.phase));
    const char* separator = ": ";
    for (const auto& session : status.sessions) {
      text.append(std::exchange(separator, ", ")).append(json::word_of(session.phase));
    }
    return text;
  }
  static bool shows(Computer& computer, std::string_view expected) { return phases(computer) == expected; }

  void expect(Computer& computer, std::string_view expected) {
    EXPECT_TRUE(eventually([&] { return shows(computer, expected); }))
        << phases(computer) << " instead of " << expected << ": " << computer.status().message;
  }

  Uuid request(Computer& from, std::uint32_t to) {
    return run(session::request_remote_connection(from.registration.core, to, std::nullopt, false));
  }
  void decide(Computer& computer, bool accept) {
    run(session::decide_invitation(computer.registration.core, {.session = computer.status().session.value(),
                                                                .accept = accept,
                                                                .source = "dxgi:0:0:screen",
                                                                .confirm = true,
                                                                .control = true}));
  }
  void close(Computer& computer, const Uuid& session) {
    run(session::close_remote_session(computer.registration.core, session));
  }

  /// Brings a session to its first picture.
  Uuid begin() {
    const Uuid session = request(viewer, front_desk);
    expect(host, "incoming");
    decide(host, true);
    expect(host, "active");
    expect(viewer, "active: active");
    return session;
  }

  void expect_ready(std::string_view message) {
    for (Computer* computer : {&host, &viewer}) {
      expect(*computer, "ready");
      EXPECT_EQ(computer->status().message, message);
    }
  }

  Computer host{*this, "Front desk", "max@example.com"};
  Computer viewer{*this, "Back office", "max@example.com"};
};

TEST_F(SessionRoad, one_asks_and_the_other_agrees) {
  const Uuid session = request(viewer, front_desk);
  expect(viewer, "outgoing: outgoing");
  expect(host, "incoming");
  EXPECT_EQ(host.status().peer, back_office);
  decide(host, true);
  expect(host, "active");
  expect(viewer, "active: active");
  EXPECT_EQ(viewer.status().sessions[0].session, host.status().session);
  EXPECT_EQ(viewer.status().sessions[0].consent, host.status().consent);
  close(viewer, session);
  expect_ready("Session closed: Requested");

  begin();
  close(host, host.status().session.value());
  expect_ready("Session closed: Requested");
}

TEST_F(SessionRoad, the_person_asked_may_say_no) {
  request(viewer, front_desk);
  expect(host, "incoming");
  decide(host, false);
  expect(host, "ready");
  expect(viewer, "ready");
  EXPECT_EQ(host.status().message, "Invitation rejected locally; ready for a new connection");
  EXPECT_EQ(viewer.status().last_refusal->message, "Session closed: Rejected");
  begin();
}

}  // namespace
}  // namespace zelto::registration
