#include <gmock/gmock.h>

#include "registration/road_test.hpp"
#include "session/requests/colleagues.hpp"
#include "session/requests/service_questions.hpp"
#include "session/requests/unattended_off.hpp"
#include "session/requests/unattended_sharing.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

class SessionRoad : public RoadTest {
protected:
  SessionRoad() {
    host.go_online();
    viewer.go_online();
    for (Computer* computer : {&host, &viewer}) expect(*computer, "ready");
  }

  /// Nobody has to sit at a computer that has not been told otherwise.
  void expect_unattended(Computer& computer) {
    expect(computer, "ready");
    EXPECT_TRUE(eventually([&] { return computer.status().unattended_enabled; }));
  }

  /// Brings a session to its first picture.
  Uuid begin() {
    const Uuid session = viewer.request(front_desk);
    expect(host, "incoming");
    host.decide(true);
    expect(host, "active");
    expect(viewer, "active: active");
    return session;
  }

  /// The same where nobody has to agree.
  Uuid begin_unattended() {
    expect_unattended(host);
    const Uuid session = viewer.request(front_desk, {}, true);
    expect(viewer, "active: active");
    expect(host, "active");
    return session;
  }

  /// The same with a one-time password.
  Uuid begin_with_password() {
    run(session::change_support_code(host.registration.core, true));
    EXPECT_TRUE(eventually([&] { return host.status().support_code.has_value(); }));
    const Uuid session = viewer.request(front_desk, *host.status().support_code);
    expect(viewer, "active: active");
    expect(host, "active");
    return session;
  }

  /// Lets the time run for both computers.
  void pass(Duration time) {
    for (Computer* computer : {&host, &viewer}) computer->registration.core.account->clock.skip(time);
  }

  /// Waits until both have begun so many connections, and only one carries the session.
  void expect_connections(int viewers, int hosts) {
    EXPECT_TRUE(eventually([&] { return viewer.peers->launched == viewers && host.peers->launched == hosts; }))
        << viewer.peers->launched << " and " << host.peers->launched;
    EXPECT_TRUE(eventually([&] { return viewer.peers->running() == 1 && host.peers->running() == 1; }))
        << viewer.peers->running() << " and " << host.peers->running();
    expect(host, "active");
    expect(viewer, "active: active");
  }

  /// The engine may learn of the end from its connection before the service confirms it.
  void expect_closed() {
    for (Computer* computer : {&host, &viewer}) {
      expect(*computer, "ready");
      EXPECT_THAT(computer->status().message,
                  testing::AnyOf("Session closed: Requested", "Session closed; ready for a new connection"));
    }
  }

  /// Its line to the service goes first, so that it takes leave of nobody.
  void take_host_away() {
    control("cut", R"({"host":200000001})");
    run(disconnect_device(host.registration.core));
  }

  /// Lets the time run until the viewer asks for no session any more.
  void expect_resignation() {
    EXPECT_TRUE(eventually([&] {
      pass(100ms);
      return viewer.phases() == "ready" || viewer.status().reconnect_failed;
    })) << viewer.phases();
  }

  /// Breaks a session, and lets its viewer come back until the host has let it in, but no further.
  void begin_return() {
    begin_unattended();
    control("connection_fault", R"({"type":"signal","withhold":true,"times":2})");
    viewer.peers->break_connections();
    expect(host, "negotiating");
  }

  /// Lets the time run until the viewer is back in its session.
  void expect_return() {
    EXPECT_TRUE(eventually([&] {
      pass(100ms);
      const bool is_back = host.phases() == "active" && viewer.phases() == "active: active";
      return is_back && !viewer.status().reconnecting;
    })) << viewer.phases()
        << ", " << viewer.status().message;
  }

  void renew() { viewer.post(session::command::RenewConnection{*host.status().session}); }

  Computer host{*this, "Front desk", "max@example.com"};
  Computer viewer{*this, "Back office", "max@example.com"};
};

TEST_F(SessionRoad, one_asks_and_the_other_agrees) {
  const Uuid session = viewer.request(front_desk);
  expect(viewer, "outgoing: outgoing");
  expect(host, "incoming");
  EXPECT_EQ(host.status().peer, back_office);
  host.decide(true);
  expect(host, "active");
  expect(viewer, "active: active");
  EXPECT_EQ(viewer.status().sessions[0].session, host.status().session);
  EXPECT_EQ(viewer.status().sessions[0].consent, host.status().consent);
  viewer.close(session);
  expect_closed();
  EXPECT_FALSE(viewer.status().last_refusal) << "nobody has refused anything";

  begin();
  host.close(host.status().session.value());
  expect_closed();
}

TEST_F(SessionRoad, the_person_asked_may_say_no) {
  viewer.request(front_desk);
  expect(host, "incoming");
  host.decide(false);
  expect(host, "ready");
  expect(viewer, "ready");
  EXPECT_EQ(host.status().message, "Invitation rejected locally; ready for a new connection");
  EXPECT_EQ(viewer.status().last_refusal->message, "Session closed: Rejected");
  begin();
}

TEST_F(SessionRoad, whom_the_person_refuses_may_still_come_unattended) {
  const Uuid session = viewer.request(front_desk);
  expect(host, "incoming");
  host.change([](session::EngineSharedState& shared) { shared.status.phase = session::Phase::closing; });
  viewer.close(session);  // before the person's answer has gone out
  expect(host, "ready");
  expect(viewer, "ready");
  begin_unattended();
}

TEST_F(SessionRoad, connections_are_renewed_in_time) {
  const Uuid session = begin();
  const Uuid known_as = host.status().session.value();
  const auto renew_by_hand = [&] { run(session::renew_remote_connection(viewer.registration.core, session)); };
  for (int connections = 2; connections <= 3; ++connections) {
    viewer.change([](session::EngineSharedState& shared) { shared.sessions[0].link.renewal_not_before.reset(); });
    pass(connections == 2 ? 720s : 31s);
    if (connections == 3) renew_by_hand();
    expect_connections(connections, connections);
    EXPECT_THROW(renew_by_hand(), EngineError) << "nothing would come of it so soon";
  }
  EXPECT_EQ(host.status().session, known_as);
  viewer.close(session);
  expect_closed();
}

TEST_F(SessionRoad, a_connection_that_cannot_be_renewed_carries_on) {
  begin();
  int viewers = 1, hosts = 1;
  for (Computer* failing : {&viewer, &host}) {
    failing->peers->refuses = true;
    pass(100s);
    renew();
    ++(failing == &viewer ? viewers : hosts);
    EXPECT_TRUE(eventually([&] { return failing->peers->launched == (failing == &viewer ? viewers : hosts); }));
    // The other side begins, and has to give up as well.
    viewers = viewer.peers->launched, hosts = host.peers->launched;
    expect(host, "active");
    expect(viewer, "active: active");
    failing->peers->refuses = false;
  }
  pass(6s);
  EXPECT_TRUE(eventually([&] { return viewer.peers->launched > viewers && host.peers->launched > hosts; }));
  expect_connections(viewer.peers->launched, host.peers->launched);
}

TEST_F(SessionRoad, a_one_time_password_lets_in_without_a_question) {
  begin_with_password();
  EXPECT_TRUE(host.status().unattended_session);
  EXPECT_TRUE(viewer.status().password_session.has_value());

  take_host_away();
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  host.go_online();
  expect(host, "active");
  expect(viewer, "active: active");
}

TEST_F(SessionRoad, a_one_time_password_that_was_turned_off_lets_nobody_in_also_when_the_line_was_dead) {
  run(session::change_support_code(host.registration.core, true));
  EXPECT_TRUE(eventually([&] { return host.status().support_code.has_value(); }));
  const SecretText code = *host.status().support_code;
  control("stop_reading", R"({"host":200000001})");
  run(session::change_support_code(host.registration.core, false));
  control("cut", R"({"host":200000001})");
  expect(host, "connecting");
  expect_unattended(host);
  std::this_thread::sleep_for(100ms);
  viewer.request(front_desk, code);
  expect(viewer, "ready");
  EXPECT_EQ(host.peers->launched, 0);
}

TEST_F(SessionRoad, a_computer_lets_in_also_when_its_monitor_was_off_at_the_start) {
  const auto seat = std::dynamic_pointer_cast<platform::ScriptedSeat>(host.registration.core.seat);
  const auto monitors = seat->with_script([](auto& script) { return std::exchange(script.outputs, {}); });
  run(disconnect_device(host.registration.core));
  host.go_online();
  expect_unattended(host);
  seat->with_script([&](auto& script) { script.outputs = monitors; });
  begin_unattended();
}

TEST_F(SessionRoad, a_computer_lets_in_as_its_person_last_said) {
  const session::EngineCore& core = host.registration.core;
  run(disconnect_device(core));
  auto online = std::dynamic_pointer_cast<platform::ScriptedSeat>(core.seat)->with_script([&](auto&) {
    auto begins = runtime_.spawn(connect_device(core, host.registration.identity));
    std::this_thread::sleep_for(50ms);  // it waits for the list of displays
    run(session::set_unattended_sharing(core, std::nullopt, false));
    return begins;
  });
  online.wait().value();
  expect(host, "ready");
  std::this_thread::sleep_for(100ms);
  EXPECT_FALSE(host.status().unattended_enabled || host.status().unattended_pending);

  host.request(back_office);
  expect(viewer, "incoming");
  viewer.decide(true);
  expect(host, "active: active");
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  run(session::set_unattended_sharing(core, "dxgi:0:0:screen", true));
  control("connection_open", R"({"open":true})");
  EXPECT_TRUE(eventually([&] { return !host.status().reconnecting; }));
  std::this_thread::sleep_for(100ms);
  EXPECT_TRUE(host.status().unattended_enabled);
}

TEST_F(SessionRoad, the_next_start_knows_the_last_word_about_a_one_time_password) {
  const session::EngineCore& core = host.registration.core;
  for (int i = 0; i < 20; ++i) {
    auto on = runtime_.spawn(session::change_support_code(core, true));
    auto off = runtime_.spawn(session::change_support_code(core, false));
    on.wait().value();
    off.wait().value();
    EXPECT_TRUE(eventually([&] { return session::one_time_password_wanted() == host.status().code_required; }, 1s));
  }
}

TEST_F(SessionRoad, a_computer_that_vanished_is_asked_again) {
  const Uuid session = begin_unattended();
  take_host_away();
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  EXPECT_EQ(viewer.status().sessions.at(0).id, session);
  host.go_online();
  expect(viewer, "active: active");
  EXPECT_TRUE(eventually([&] { return !viewer.status().reconnecting; }));
  EXPECT_EQ(viewer.status().sessions.at(0).id, session);

  take_host_away();
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  std::this_thread::sleep_for(500ms);  // it asks again
  EXPECT_EQ(viewer.status().sessions.at(0).message, "Reconnecting… the computer went away; asking again");
  pass(60s);
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnect_failed; }));
  EXPECT_EQ(viewer.status().sessions.at(0).message, "Could not reconnect");
  run(session::ask_again(viewer.registration.core, session));
  EXPECT_TRUE(eventually([&] { return !viewer.status().sessions.at(0).reconnect_failed; }));
  host.go_online();
  expect(viewer, "active: active");
}

TEST_F(SessionRoad, a_line_may_break_again_and_again_whoever_notices_first) {
  const Uuid session = begin_unattended();
  for (Computer* computer : {&host, &viewer, &host}) {
    computer->peers->break_connections();
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    expect(viewer, "active: active");
    expect(host, "active");
  }
  EXPECT_EQ(viewer.status().sessions.at(0).id, session);
}

TEST_F(SessionRoad, a_computer_is_free_again_soon_after_its_viewer_vanished) {
  begin();
  control("cut", R"({"host":200000002})");
  host.peers->break_connections();
  run(disconnect_device(viewer.registration.core));
  expect(host, "ready");
  control("cut", R"({"host":200000001})");
  expect(host, "connecting");
  expect(host, "ready");
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(control("sessions"), json::Value(1)) << "the viewer would think that it was sent away";
  host.registration.core.account->clock.skip(12s);
  EXPECT_TRUE(eventually([&] { return control("sessions") == json::Value(0); }));
}

TEST_F(SessionRoad, a_question_that_a_broken_line_has_swept_away_keeps_nobody_waiting) {
  for (const char* broken : {R"({"host":200000001})", R"({"host":200000002})"}) {
    viewer.request(front_desk);
    expect(host, "incoming");
    control("cut", broken);
    for (Computer* computer : {&host, &viewer}) expect(*computer, "ready");
    EXPECT_TRUE(eventually([&] { return control("sessions") == json::Value(0); })) << "the computer would stay busy";
  }
}

TEST_F(SessionRoad, a_viewer_may_try_another_connection_when_only_the_computer_knows_that_the_line_broke) {
  begin_unattended();
  pass(31s);
  const Uuid session = *host.status().session;
  host.peers->break_connections();
  expect(host, "ready");
  viewer.post(session::command::RenewConnection{session});
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  expect(viewer, "active: active");
}

TEST_F(SessionRoad, a_viewer_that_the_computer_sends_away_stays_away) {
  begin_unattended();
  host.peers->give_up_connections();
  expect(host, "ready");
  expect(viewer, "ready");
  EXPECT_EQ(viewer.status().message, "Session closed: Requested");
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_the_service_says_so_late) {
  for (const Duration delay : {0s, 6s}) {
    begin_unattended();
    const int launched = viewer.peers->launched;
    control("let_pass", R"({"count":0})");
    host.close(*host.status().session);
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    pass(delay);
    std::this_thread::sleep_for(300ms);  // it asks again
    control("let_pass");
    expect_resignation();
    expect(host, "ready");
    EXPECT_TRUE(eventually([&] { return control("sessions") == json::Value(0); }));
    EXPECT_EQ(viewer.peers->launched, launched);
  }
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_the_line_to_the_service_was_dead) {
  begin_unattended();
  control("stop_reading", R"({"host":200000001})");
  host.close(*host.status().session);
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  control("cut", R"({"host":200000001})");
  expect_resignation();
  expect(host, "ready");
  EXPECT_EQ(viewer.peers->launched, 1);
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_its_line_to_the_service_was_dead) {
  begin_unattended();
  for (const char* fault : {"fall_silent", "stop_reading"}) control(fault, R"({"host":200000002})");
  host.close(*host.status().session);
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  pass(12s);
  control("cut", R"({"host":200000002})");
  expect_resignation();
  EXPECT_EQ(viewer.peers->launched, 1);
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_the_service_was_not_there) {
  for (const Duration outage : {0s, 6s, 31s}) {
    const bool is_told = outage == 0s;  // before it asks for another session
    const Uuid session = begin_unattended();
    const int launched = viewer.peers->launched;
    control("connection_open", R"({"open":false})");
    control("cut", R"({"host":200000001})");
    EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
    host.close(*host.status().session);
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    pass(outage);
    EXPECT_TRUE(is_told || eventually([&] { return control("sessions") == json::Value(0); }));
    EXPECT_NE(host.status().message, "Reconnecting… the session stays open");
    control("connection_open", R"({"open":true})");
    if (is_told) {
      EXPECT_TRUE(eventually([&] {
        hurry(host);
        return viewer.phases() == "ready";
      }));
      continue;  // it may come when its person wants to
    }
    expect_resignation();
    expect(host, "ready");
    EXPECT_EQ(viewer.peers->launched, launched);
    viewer.post(session::command::RemoveColleague{session});
    expect(viewer, "ready");
    pass(120s);
  }
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_the_network_was_gone) {
  begin_unattended();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  for (Computer* computer : {&host, &viewer}) computer->peers->break_connections();
  EXPECT_TRUE(eventually([&] { return host.peers->running() == 0; }));
  host.close(*host.status().session);
  control("connection_open", R"({"open":true})");
  expect_resignation();
  expect(host, "ready");
  EXPECT_EQ(viewer.peers->launched, 1);
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_the_line_has_just_broken) {
  begin_unattended();
  host.change([&](session::EngineSharedState& shared) {
    for (Computer* computer : {&host, &viewer}) computer->peers->break_connections();
    EXPECT_TRUE(eventually([&] { return host.peers->running() == 0; }));
    session::stop_main_accepted_session(shared, *shared.status.session);
  });
  expect_resignation();
  EXPECT_EQ(viewer.peers->launched, 1);
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_while_its_network_was_gone_stays_away) {
  begin_unattended();
  host.peers->fall_silent();
  control("connection_fault", R"({"type":"closed","delay":1000})");  // the viewer's
  host.close(*host.status().session);
  viewer.peers->break_connections();
  expect_resignation();
  EXPECT_EQ(viewer.peers->launched, 1);
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_the_application_quits_at_once) {
  for (const bool is_busy : {false, true}) {
    begin_unattended();
    host.change([&](session::EngineSharedState& shared) {  // meanwhile nobody else changes anything
      if (is_busy) {
        shared.commands.try_send(session::command::RemoveColleague{Uuid::random()});
        std::this_thread::sleep_for(50ms);
      }
      session::stop_main_accepted_session(shared, *shared.status.session);
      std::this_thread::sleep_for(50ms);
      shared.stopping.raise();
      std::this_thread::sleep_for(50ms);
    });
    expect(viewer, "ready");
    EXPECT_TRUE(eventually([&] { return control("sessions") == json::Value(0); }));
    run(disconnect_device(host.registration.core));
    host.go_online();
  }
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_may_come_again_when_somebody_has_let_it_in) {
  begin_unattended();
  host.peers->fall_silent();
  host.close(*host.status().session);
  expect_resignation();
  viewer.close(begin());
  expect_closed();
  begin_unattended();
}

TEST_F(SessionRoad, a_session_can_be_ended_also_when_the_application_has_asked_much_while_the_service_was_away) {
  begin_unattended();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  const auto ask = [&] { run(session::query_device_presence(host.registration.core, {back_office})); };
  EXPECT_THROW(for (std::size_t i = 0; i <= session::registration_queue_capacity; ++i) ask(), EngineError);
  EXPECT_NO_THROW(host.close(*host.status().session));
}

TEST_F(SessionRoad, a_viewer_that_does_not_come_back_by_itself_may_come_with_a_password_at_once) {
  begin();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  host.close(*host.status().session);
  expect(viewer, "ready");
  control("connection_open", R"({"open":true})");
  expect(host, "ready");
  begin_with_password();
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_while_it_came_back_stays_away) {
  begin_return();
  host.close(*host.status().session);
  expect_resignation();
  expect(host, "ready");
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_while_it_and_the_service_came_back_stays_away) {
  begin_return();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  host.close(*host.status().session);
  control("connection_open", R"({"open":true})");
  expect_resignation();
  expect(host, "ready");
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_as_the_line_broke_stays_away_also_when_it_hears_that_late) {
  begin_unattended();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  host.close(*host.status().session);
  for (const char* type : {"closed", "consent"}) {
    control("connection_fault", fmt::format(R"({{"type":"{}","delay":1500,"times":2}})", type));
  }
  control("connection_open", R"({"open":true})");
  expect_resignation();
  expect(host, "ready");
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_while_it_came_back_and_the_line_broke_stays_away) {
  begin_unattended();
  control("connection_fault", R"({"type":"ice","withhold":true,"times":2})");
  viewer.peers->break_connections();
  expect(host, "negotiating");
  std::this_thread::sleep_for(300ms);  // it has more to say about that
  host.change([&](session::EngineSharedState& shared) {
    control("cut", R"({"host":200000001})");
    EXPECT_TRUE(eventually([&] { return shared.link.is_stopped(); }));
    session::stop_main_accepted_session(shared, *shared.status.session);
  });
  expect_resignation();
  expect(host, "ready");
}

TEST_F(SessionRoad, a_viewer_that_nobody_sent_away_comes_back_when_the_network_does) {
  begin_unattended();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  host.peers->break_connections();
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  pass(31s);
  expect(host, "connecting");
  control("connection_open", R"({"open":true})");
  expect_return();
}

TEST_F(SessionRoad, a_viewer_comes_back_to_a_computer_that_slept_for_longer_than_its_ticket_holds) {
  take_host_away();
  control("ticket_mistake", R"({"seconds":60})");
  host.go_online();
  begin_unattended();
  host.registration.core.account->clock.skip(60s);
  EXPECT_TRUE(eventually([&] { return host.peers->running() == 0; }));
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  expect_return();
}

TEST_F(SessionRoad, a_viewer_comes_back_also_when_its_own_ticket_ran_out_while_the_computer_slept) {
  const async::Clock& clock = host.registration.core.account->clock;
  for (const bool is_line_dead : {true, false}) {  // or known to be lost
    run(disconnect_device(viewer.registration.core));
    control("ticket_mistake", R"({"seconds":60})");
    viewer.go_online();
    expect(viewer, "ready");
    const Uuid session = begin_unattended();
    if (is_line_dead) {
      control("stop_reading", R"({"host":200000001})");
    } else {
      control("connection_open", R"({"open":false})");
      control("cut", R"({"host":200000001})");
      EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
    }
    clock.skip(60s);
    host.change([&](session::EngineSharedState& shared) {
      EXPECT_FALSE(shared.link.session->may_continue(session::moment_of(clock)));
    });
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    expect(host, is_line_dead ? "ready" : "connecting");
    control(is_line_dead ? "cut" : "connection_open", R"({"host":200000001,"open":true})");
    expect_return();
    viewer.close(session);
    expect_closed();
  }
}

TEST_F(SessionRoad, a_viewer_comes_back_when_a_connection_found_nobody_to_tell_of_its_end) {
  begin_unattended();
  host.change([](session::EngineSharedState& shared) { shared.link.session->permit().stop().raise(); });
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  expect_return();
}

TEST_F(SessionRoad, a_viewer_comes_back_also_when_the_service_was_away_as_the_line_broke) {
  begin_unattended();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  control("connection_open", R"({"open":true})");
  host.peers->break_connections();
  EXPECT_TRUE(eventually([&] {
    if (host.status().reconnecting) host.registration.core.account->clock.skip(100ms);
    return viewer.status().reconnecting;
  })) << viewer.status().message;
  expect_return();
}

TEST_F(SessionRoad, a_viewer_whose_network_was_gone_comes_back) {
  begin_unattended();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000002})");
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  for (Computer* computer : {&host, &viewer}) computer->peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.peers->running() == 0; }));
  control("connection_open", R"({"open":true})");
  expect_return();
}

TEST_F(SessionRoad, a_viewer_comes_back_also_when_its_network_was_gone_for_longer) {
  begin_unattended();
  control("let_pass", R"({"count":0})");
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  for (const Duration time : {0s, 30s}) {  // it asks again, and waits for the answer
    viewer.registration.core.account->clock.skip(time);
    std::this_thread::sleep_for(300ms);
  }
  control("let_pass");
  expect_return();
}

TEST_F(SessionRoad, a_viewer_comes_back_also_when_it_has_moved_to_another_network) {
  for (const bool is_wanted : {true, false}) {  // still, when it is online again
    const Uuid session = begin_unattended();
    control("fall_silent", R"({"host":200000002})");
    for (Computer* computer : {&viewer, &host}) computer->peers->break_connections();
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    pass(12s);
    std::this_thread::sleep_for(300ms);  // it asks, and notices late that its line is dead
    control("cut", R"({"host":200000002})");
    expect(viewer, "connecting: outgoing");
    if (is_wanted) expect_return();
    viewer.close(session);
    EXPECT_TRUE(eventually([&] {
      pass(100ms);
      return viewer.phases() == "ready" && host.phases() == "ready";
    })) << viewer.phases();
  }
}

TEST_F(SessionRoad, a_viewer_comes_back_also_when_both_computers_have_lost_their_lines) {
  constexpr const char* lines[] = {R"({"host":200000001})", R"({"host":200000002})"};
  const auto lose = [&](const char* line) {
    for (const char* fault : {"fall_silent", "stop_reading"}) control(fault, line);
  };
  for (const bool has_asked : {false, true}) {  // before the viewer lost its own
    begin_unattended();
    const auto session = host.status().session;
    lose(lines[0]);
    if (!has_asked) lose(lines[1]);
    for (Computer* computer : {&viewer, &host}) computer->peers->break_connections();
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    EXPECT_TRUE(!has_asked || eventually([&] { return viewer.status().sessions.at(0).session != session; }));
    if (has_asked) lose(lines[1]);
    pass(12s);
    std::this_thread::sleep_for(300ms);  // what they say of the end is lost
    for (const char* line : lines) control("cut", line);
    expect_return();
    viewer.close(viewer.status().sessions.at(0).id);
    for (Computer* computer : {&host, &viewer}) expect(*computer, "ready");
  }
}

TEST_F(SessionRoad, a_viewer_can_ask_once_more_also_when_it_was_online_too_late_to_come_back) {
  const Uuid session = begin_unattended();
  control("fall_silent", R"({"host":200000002})");
  for (Computer* computer : {&viewer, &host}) computer->peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  pass(12s);
  control("let_pass", R"({"count":0})");
  control("cut", R"({"host":200000002})");
  expect(viewer, "connecting: outgoing");
  pass(48s);
  control("let_pass");
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnect_failed; }));
  run(session::ask_again(viewer.registration.core, session));
  expect_return();
}

TEST_F(SessionRoad, a_viewer_comes_back_also_when_the_computer_has_missed_its_question) {
  for (const bool has_password : {false, true}) {
    const Uuid session = has_password ? begin_with_password() : begin_unattended();
    control("fall_silent", R"({"host":200000001})");
    viewer.peers->break_connections();
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
    expect(host, "ready");
    for (const Duration time : {26s, 14s, 0s}) {  // it asks again, and the computer notices late that its line is dead
      std::this_thread::sleep_for(300ms);
      pass(time);
    }
    control("cut", R"({"host":200000001})");
    expect_return();
    viewer.close(session);
    expect_closed();
  }
}

TEST_F(SessionRoad, a_person_without_an_account_may_think_before_a_viewer_comes_back) {
  run(disconnect_device(host.registration.core));
  const wire::DeviceTicket ticket = ticket_of("Front desk", "max@example.com");
  const wire::DeviceLoginChallenge& identity = ticket.identity;
  const mode::SupportHost helped{{.identity = {identity.profile, 0, identity.tenant, ticket.staff},
                                  .device = identity.device,
                                  .generation = identity.generation,
                                  .connection_id = identity.connection_id,
                                  .key = ticket.public_key}};
  run(start_registration(host.registration.core, helped, host.registration.identity));
  expect(host, "ready");
  run(session::change_support_code(host.registration.core, true));
  EXPECT_TRUE(eventually([&] { return host.status().support_code.has_value(); }));
  viewer.request(front_desk, *host.status().support_code);
  expect(host, "incoming");
  host.decide(true);
  expect(viewer, "active: active");
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  expect(host, "incoming");
  const auto question = host.status().session;
  pass(20s);
  std::this_thread::sleep_for(600ms);
  EXPECT_EQ(host.status().session, question);
  host.decide(true);
  expect(viewer, "active: active");

  // Who says no is not asked again.
  viewer.peers->break_connections();
  expect(host, "incoming");
  pass(2s);
  host.decide(false);
  expect(viewer, "ready");
}

TEST_F(SessionRoad, a_viewer_that_was_sent_away_stays_away_also_when_somebody_else_comes) {
  Computer colleague{*this, "Pia's laptop", "ada@example.com"};
  colleague.go_online();
  expect(colleague, "ready");
  begin_unattended();
  control("stop_reading", R"({"host":200000001})");
  host.close(*host.status().session);
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  pass(6s);
  control("cut", R"({"host":200000001})");
  expect(host, "connecting");
  expect_unattended(host);
  EXPECT_TRUE(eventually([&] { return control("sessions") == json::Value(0); }));
  colleague.request(front_desk, {}, true);
  expect(colleague, "active: active");
  expect_resignation();
  EXPECT_EQ(viewer.peers->launched, 1);
}

TEST_F(SessionRoad, a_computer_that_vanished_is_asked_again_when_the_network_was_gone) {
  begin_unattended();
  pass(300s);  // it has to be looked up anew
  take_host_away();
  services_.requests();
  services_.spoil("/rest/v1/remote_device_enrollments", R"({"status":503})");
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return !services_.requests().empty(); }));
  host.go_online();
  expect(viewer, "active: active");
}

TEST_F(SessionRoad, a_computer_that_vanished_is_asked_again_after_a_reconnect) {
  begin_unattended();
  control("cut", R"({"host":200000002})");
  EXPECT_TRUE(eventually([&] { return viewer.status().message == "Reconnected; the session continues"; }));
  take_host_away();
  viewer.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  host.go_online();
  expect(viewer, "active: active");
}

TEST_F(SessionRoad, the_two_sides_can_change_places_and_back) {
  const Uuid session = begin();
  run(session::request_side_switch(viewer.registration.core, session));
  // The technician has agreed by asking.
  expect(viewer, "active");
  expect(host, "active: active");
  EXPECT_TRUE(viewer.status().switched && host.status().sessions.at(0).switched);

  // The person who was seen first has agreed before.
  run(session::request_side_switch(viewer.registration.core, *viewer.status().session));
  expect(host, "active");
  expect(viewer, "active: active");
  EXPECT_FALSE(viewer.status().sessions.at(0).switched || host.status().switched);
}

TEST_F(SessionRoad, who_was_asked_to_look_comes_back_only_when_asked_again) {
  begin_unattended();
  host.close(*host.status().session);
  expect_closed();
  host.request(back_office);
  expect(viewer, "incoming");
  viewer.decide(true);
  expect(host, "active: active");
  run(session::request_side_switch(host.registration.core, host.status().sessions.at(0).id));
  expect(viewer, "active: active");
  expect(host, "active");
  viewer.peers->break_connections();
  for (Computer* computer : {&host, &viewer}) expect(*computer, "ready");
}

TEST_F(SessionRoad, unattended_access_that_was_turned_off_is_off_also_when_the_sides_change) {
  const std::pair<bool, bool> cases[] = {{false, false}, {true, false}, {true, true}};
  for (const auto& [is_viewing, has_password] : cases) {  // as it is turned off
    run(session::change_support_code(host.registration.core, has_password));
    EXPECT_TRUE(eventually([&] { return host.status().support_code.has_value() == has_password; }));
    run(session::request_side_switch(viewer.registration.core, begin_unattended()));
    expect(viewer, "active");
    if (!is_viewing) {
      run(session::request_side_switch(viewer.registration.core, *viewer.status().session));
      expect(viewer, "active: active");
    }
    expect(host, is_viewing ? "active: active" : "active");
    run(session::set_unattended_sharing(host.registration.core, std::nullopt, false));
    if (is_viewing) {
      run(session::request_side_switch(viewer.registration.core, *viewer.status().session));
      expect(host, "incoming");
      host.decide(false);
    }
    for (Computer* computer : {&host, &viewer}) expect(*computer, "ready");
    EXPECT_TRUE(eventually([&] { return !host.status().unattended_pending; }));
    run(session::set_unattended_sharing(host.registration.core, "dxgi:0:0:screen", true));
  }
}

TEST_F(SessionRoad, who_agreed_in_one_session_is_asked_in_the_next) {
  run(session::request_side_switch(viewer.registration.core, begin()));
  expect(host, "active: active");
  host.close(host.status().sessions.at(0).id);
  expect_closed();

  host.request(back_office);
  expect(viewer, "incoming");
  viewer.decide(true);
  expect(host, "active: active");
  expect(viewer, "active");
  run(session::request_side_switch(viewer.registration.core, *viewer.status().session));
  expect(host, "incoming");
}

TEST_F(SessionRoad, a_restart_of_the_service_leaves_sessions_alone) {
  const Uuid session = begin();
  // It is too busy for what the first computer asks next.
  control("connection_fault",
          R"({"type":"unattended_status","members":{"type":"error","code":"busy","enabled":null}})");
  control("cut", R"({"host":200000001})");
  control("cut", R"({"host":200000002})");
  for (Computer* computer : {&host, &viewer}) {
    EXPECT_TRUE(eventually([&] { return computer->status().message == "Reconnected; the session continues"; }))
        << computer->status().message;
    EXPECT_FALSE(computer->status().reconnecting);
    EXPECT_EQ(computer->peers->running(), 1);
  }
  pass(31s);
  renew();
  expect_connections(2, 2);

  // What the person ends while the service is away is over when it comes back.
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000002})");
  EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting; }));
  viewer.close(session);
  control("connection_open", R"({"open":true})");
  expect(viewer, "ready");
  expect(host, "ready");
  begin();
}

TEST_F(SessionRoad, a_session_waits_half_a_minute_for_its_computer) {
  begin();
  control("connection_fault", R"({"status":503,"times":2})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().message == "Reconnected; the session continues"; }))
      << host.status().message;
  EXPECT_EQ(host.peers->running(), 1);

  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
  EXPECT_EQ(host.status().message, "Reconnecting… the session stays open");
  EXPECT_EQ(host.status().phase, session::Phase::active);
  host.registration.core.account->clock.skip(30s);
  expect(host, "connecting");
  EXPECT_TRUE(eventually([&] { return host.peers->running() == 0; }));
  control("connection_open", R"({"open":true})");
  host.registration.core.account->clock.skip(60s);  // the pause before the next connection
  expect(host, "ready");
}

class Colleagues : public SessionRoad {
protected:
  Colleagues() {
    colleague.go_online();
    expect(colleague, "ready");
  }

  /// Brings the colleague to the question for the host's person, or right into the session.
  void invite(bool control) {
    run(session::invite_colleague(viewer.registration.core, *host.status().session, std::nullopt, laptop, control));
    EXPECT_TRUE(eventually([&] { return !colleague.status().invitations.empty(); }));
    run(session::join_colleague_session(colleague.registration.core, colleague.status().invitations.at(0).invitation));
  }

  /// Brings both into a computer that nobody sits at.
  void look_after_together() {
    expect_unattended(host);
    for (Computer* computer : {&viewer, &colleague}) {
      computer->request(front_desk, {}, true);
      expect(*computer, "active: active");
    }
  }

  /// Lets the time run until the colleague asks no more, and has not come back.
  void expect_colleague_to_stay_away(int launched = 1) {
    EXPECT_TRUE(eventually([&] {
      for (Computer* computer : {&host, &viewer, &colleague}) hurry(*computer);
      return colleague.phases() == "ready" || colleague.status().reconnect_failed;
    })) << colleague.phases();
    EXPECT_EQ(colleague.peers->launched, launched);
  }

  std::string colleagues() {
    std::string text;
    for (const auto& each : host.status().colleagues) text.append(json::word_of(each.state)).append(" ");
    return text;
  }

  Computer colleague{*this, "Pia's laptop", "ada@example.com"};
};

TEST_F(Colleagues, watch_a_session_when_the_person_agrees) {
  const Uuid session = begin();
  for (const bool accept : {false, true}) {
    invite(true);
    EXPECT_TRUE(eventually([&] { return host.status().join_request.has_value(); }));
    EXPECT_EQ(colleagues(), "asking ");
    run(session::decide_colleague_join(host.registration.core, host.status().join_request->session, accept, false));
    expect(colleague, accept ? "active: active" : "ready");
  }
  EXPECT_TRUE(eventually([&] { return colleagues() == "active "; }));
  EXPECT_FALSE(host.status().colleagues.at(0).control);
  EXPECT_TRUE(colleague.status().sessions.at(0).joined_session);
  run(session::request_side_switch(viewer.registration.core, session));
  EXPECT_TRUE(eventually([&] {
    return viewer.status().message == "Sides cannot be switched while a colleague is connected";
  })) << viewer.status().message;

  run(session::remove_colleague(host.registration.core, host.status().colleagues.at(0).session));
  expect(colleague, "ready");
  expect(host, "active");
  invite(true);
  EXPECT_TRUE(eventually([&] { return host.status().join_request.has_value(); }));
  run(session::decide_colleague_join(host.registration.core, host.status().join_request->session, true, true));
  expect(colleague, "active: active");
  viewer.close(session);
  expect(colleague, "ready");
  expect(host, "ready");

  begin();
  invite(true);
  EXPECT_TRUE(eventually([&] { return host.status().join_request.has_value(); }));
  run(disconnect_device(host.registration.core));
  expect(colleague, "ready");
}

TEST_F(Colleagues, look_after_a_computer_that_nobody_sits_at) {
  look_after_together();
  EXPECT_TRUE(eventually([&] { return colleagues() == "active "; }));
  EXPECT_TRUE(host.status().colleagues.at(0).control);

  // Whoever is sent away stays away, also when the line to the service was dead.
  control("stop_reading", R"({"host":200000001})");
  run(session::remove_colleague(host.registration.core, host.status().colleagues.at(0).session));
  EXPECT_TRUE(eventually([&] { return colleague.status().reconnecting; }));
  colleague.registration.core.account->clock.skip(6s);
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] {
    hurry(colleague);
    return colleague.phases() == "ready" || colleague.status().reconnect_failed;
  }));
  EXPECT_EQ(colleague.peers->launched, 1);
}

TEST_F(Colleagues, who_look_after_a_computer_are_sent_away_together) {
  look_after_together();
  control("stop_reading", R"({"host":200000001})");
  host.close(*host.status().session);
  for (Computer* computer : {&viewer, &colleague}) {
    EXPECT_TRUE(eventually([&] { return computer->status().reconnecting; }));
    computer->registration.core.account->clock.skip(6s);
  }
  control("cut", R"({"host":200000001})");
  expect_colleague_to_stay_away();
}

TEST_F(Colleagues, are_sent_away_with_the_technician_also_while_the_service_is_away) {
  look_after_together();
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting && colleague.status().reconnecting; }));
  host.close(*host.status().session);
  control("connection_open", R"({"open":true})");
  expect_colleague_to_stay_away();
}

TEST_F(Colleagues, are_sent_away_with_the_technician_also_when_they_had_no_time_to_come_back) {
  look_after_together();
  control("connection_fault", R"({"type":"consent","withhold":true,"times":1000})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().message == "Reconnected; the session continues"; }));
  control("connection_open", R"({"open":false})");
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] { return host.status().reconnecting && colleague.status().reconnecting; }));
  host.close(*host.status().session);
  control("clear_connection_faults");
  control("connection_open", R"({"open":true})");
  expect_colleague_to_stay_away();
}

TEST_F(Colleagues, are_sent_away_with_the_technician_also_when_their_line_has_broken) {
  look_after_together();
  control("connection_fault", R"({"type":"consent","withhold":true,"times":1000})");
  control("connection_fault", R"({"type":"closed","withhold":true,"times":2})");  // the computer notices it by itself
  colleague.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return colleague.status().reconnecting && colleagues().empty(); }));
  host.close(*host.status().session);
  control("clear_connection_faults");
  expect_colleague_to_stay_away();
}

TEST_F(Colleagues, are_sent_away_with_the_technician_also_when_their_line_breaks_just_then) {
  look_after_together();
  host.close(*host.status().session);
  for (Computer* computer : {&host, &colleague}) computer->peers->break_connections();
  expect_colleague_to_stay_away();
}

TEST_F(Colleagues, are_sent_away_with_the_technician_also_when_the_application_quits_at_once) {
  look_after_together();
  host.close(*host.status().session);
  expect(viewer, "ready");
  run(disconnect_device(host.registration.core));
  host.go_online();
  expect_unattended(host);
  expect_colleague_to_stay_away();
}

TEST_F(Colleagues, are_sent_away_with_the_technician_also_before_they_see_the_screen_again) {
  look_after_together();
  control("connection_fault", R"({"type":"signal","withhold":true,"times":2})");
  colleague.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return colleague.peers->launched == 2 && host.peers->launched == 3; }));
  host.close(*host.status().session);
  expect_colleague_to_stay_away(2);
}

TEST_F(Colleagues, who_were_sent_away_after_they_came_back_may_come_again) {
  look_after_together();
  control("cut", R"({"host":200000001})");
  EXPECT_TRUE(eventually([&] {
    hurry(colleague);
    return colleague.peers->launched == 2 && colleague.phases() == "active: active" && colleagues() == "active ";
  })) << colleague.phases();
  std::this_thread::sleep_for(100ms);  // it sees the screen
  host.close(*host.status().session);
  for (Computer* computer : {&host, &viewer, &colleague}) expect(*computer, "ready");
  colleague.request(front_desk, {}, true);
  expect(colleague, "active: active");
}

TEST_F(Colleagues, are_sent_away_together_also_when_only_one_of_them_is_back) {
  const std::pair<bool, Computer*> cases[] = {{false, &viewer}, {false, &colleague}, {true, &colleague}};
  for (const auto& [has_network, first] : cases) {  // or only the service is away, and for too long
    Computer& second = first == &viewer ? colleague : viewer;
    look_after_together();
    if (has_network) {
      control("connection_open", R"({"open":false})");
      control("cut", R"({"host":200000001})");
      EXPECT_TRUE(eventually([&] { return host.status().reconnecting; }));
      host.registration.core.account->clock.skip(31s);
    } else {
      control("fall_silent", R"({"host":200000001})");
      for (Computer* computer : {&viewer, &colleague}) computer->peers->break_connections();
    }
    EXPECT_TRUE(eventually([&] { return viewer.status().reconnecting && colleague.status().reconnecting; }));
    expect(host, has_network ? "connecting" : "ready");
    control(has_network ? "connection_open" : "cut", R"({"host":200000001,"open":true})");
    EXPECT_TRUE(eventually([&] {
      for (Computer* computer : {&host, first}) hurry(*computer);
      return host.phases() == "active" && first->phases() == "active: active" && !first->status().reconnecting;
    })) << first->phases();
    host.close(*host.status().session);
    EXPECT_TRUE(eventually([&] {
      for (Computer* computer : {&host, &viewer, &colleague}) hurry(*computer);
      return second.phases() == "ready" || second.status().reconnect_failed;
    })) << second.phases();
    for (Computer* computer : {&host, &viewer, &colleague}) computer->registration.core.account->clock.skip(121s);
    for (const auto& session : second.status().sessions) second.close(session.id);
    for (Computer* computer : {&host, &viewer, &colleague}) expect(*computer, "ready");
  }
}

TEST_F(Colleagues, come_back_when_only_the_computer_knows_that_the_line_broke) {
  look_after_together();
  host.peers->break_connections();
  EXPECT_TRUE(eventually([&] { return viewer.peers->launched == 2 && colleague.peers->launched == 2; }));
  for (Computer* computer : {&viewer, &colleague}) expect(*computer, "active: active");
}
}  // namespace
}  // namespace zelto::registration
