// Whatever somebody does, and however the line breaks, at any message between two computers: it ends this one session.

#include <functional>

#include "registration/road_test.hpp"
#include "session/invitation_answer.hpp"
#include "session/session_requests.hpp"
#include "session/stop_session.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::Phase;

class Interruptions : public RoadTest {
protected:
  Interruptions() {
    for (Computer* computer : {&host, &viewer, &other}) computer->go_online();
    for (Computer* computer : {&host, &viewer, &other}) wait_for(*computer, Phase::ready);
    control("hold_sessions", R"({"milliseconds":700})");
    // Goes on through everything that follows.
    request(laptop);
    accept_when_asked(other);
    EXPECT_TRUE(eventually([&] { return other_goes_on(); }));
  }

  static void wait_for(Computer& computer, Phase phase) {
    EXPECT_TRUE(eventually([&] { return computer.status().phase == phase; }))
        << json::word_of(computer.status().phase) << ": " << computer.status().message;
  }

  Uuid request(std::uint32_t to) {
    return run(session::request_remote_connection(viewer.registration.core, to, std::nullopt, false));
  }

  void accept_when_asked(Computer& computer) {
    EXPECT_TRUE(eventually([&] { return try_accept(computer); }));
  }
  bool try_accept(Computer& computer) {
    const session::EngineStatus status = computer.status();
    if (status.phase != Phase::incoming || !status.session) return false;
    run(session::decide_invitation(
        computer.registration.core,
        {.session = *status.session, .accept = true, .source = "dxgi:0:0:screen", .confirm = true}));
    return true;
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
    session_ = request(front_desk);
    const bool is_held = eventually([&] {
      try_accept(host);
      return is_running() || !control("waiting_messages").array()->empty();
    });
    EXPECT_TRUE(is_held);
    return !is_running();
  }

  /// Both know the end, and may begin anew. When they found each other in spite of everything, that is the end.
  void expect_end(const std::string& name) {
    control("let_pass");
    const bool is_over = eventually([&] {
      // Nobody has to sit through the pause before a new connection.
      viewer.registration.core.account->clock.skip(100ms);
      host.registration.core.account->clock.skip(100ms);
      if (is_running() && !viewer.status().reconnecting) close_viewer();
      return control("sessions") == json::Value(1) && viewer.status().sessions.size() == 1 && other_goes_on() &&
             !viewer.status().reconnecting && host.status().phase == Phase::ready;
    });
    EXPECT_TRUE(is_over) << name << "\nhost: " << json::write(host.status()).view()
                         << "\nviewer: " << json::write(viewer.status()).view();
  }

  void close_viewer() { run(session::close_remote_session(viewer.registration.core, session_)); }
  void close_host() {
    if (!host.status().session) {  // not asked yet
      control("let_pass");
      wait_for(host, Phase::incoming);
    }
    const session::EngineStatus status = host.status();
    if (status.phase == Phase::incoming) {
      run(session::decide_invitation(host.registration.core, {.session = *status.session}));
    } else {
      run(session::close_remote_session(host.registration.core, *status.session));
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

}  // namespace
}  // namespace zelto::registration
