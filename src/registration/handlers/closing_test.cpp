/*
 * Plays closing messages from the service and from the peer connection against the registration
 * handlers, then checks what the person reads and, in some tests, what is said to the service. A
 * test calls add_session, adjusts the record or the line's memory, runs a handler and compares
 * outcome(). The member `session` names the connection under test, and add_session gives it a new
 * id. Because add_session also clears the remembered codes, the queue of repeated questions and
 * the shown entries, the rows of a table can run one after another on the same computer.
 */
#include "registration/road_test.hpp"
#include "registration/sessions/link_handover.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::Phase;
using wire::CloseReason;
using Cause = session::Ending::Cause;

// Serves as a marker, too: the test of the connection's own endings compares its expected text
// with this one to find the rows where a host reads something else.
constexpr const char* asks_again = "Reconnecting… the computer went away; asking again";

class Closing : public RoadTest {
protected:
  /// A running session with the front desk, whose connection a test plays.
  PeerSessionRecord& add_session(bool is_host) {
    // On the first call `session` has not been assigned yet, so there is nothing to take; later
    // calls remove what the row before left running.
    state.take_session(session);
    // A code left marked as unattended by an earlier row would turn an expected "Session closed"
    // into another attempt, so all three memories start empty.
    state.line.ask_again_queue.clear();
    state.line.ask_again_since.clear();
    state.line.remembered_codes.clear();
    // outcome() reads the first entry, so an entry left from an earlier row would be read in place
    // of the new session's.
    computer.change([](EngineSharedState& shared) {
      shared.sessions.clear();
      shared.status.session.reset();
      shared.follow_session_change();
      shared.status.last_refusal.reset();
    });
    const BootInstant now = state.now().instant;
    session = LinkId::random();
    PeerSessionRecord record{
        .peer_id = session, .peer_connection_id = front_desk, .is_host = is_host, .link = {session}};
    // All three times start equal; a row that needs an older session moves started_at back
    // afterwards.
    record.started_at = record.linked_at = record.link.since = now;
    // Only the sending end is kept, since the test itself stands in for the running connection.
    record.link.signals = async::make_queue<wire::Signal>(1).sender;
    std::optional<Uuid> entry;
    // Only a viewer's session gets an entry of its own. A host's session leaves `entry` empty and
    // is shown through the overall status.
    if (!is_host) {
      computer.change([&](EngineSharedState& shared) { entry = open_outgoing_session(shared.sessions, front_desk); });
    }
    run(bind_session_record(computer.registration, record, entry));
    show(Phase::active);
    // The result refers to the record inside the line's own storage, so use it before a handler
    // ends the session or another session is added.
    if (is_host) return state.line.main_session.emplace(std::move(record));
    return state.line.further_sessions.emplace_back(std::move(record));
  }

  // Follows the same split as outcome(): the first entry if there is one, the overall status if
  // not.
  void show(Phase phase) {
    computer.change([&](EngineSharedState& shared) {
      (shared.sessions.empty() ? shared.status.phase : shared.sessions[0].phase) = phase;
    });
  }

  /// What the person reads, or "goes on".
  std::string outcome() {
    const session::EngineStatus status = computer.status();
    // A connection that is still found counts as going on, whatever message is shown. Otherwise a
    // viewer's text comes from its entry and a host's from the overall status.
    if (state.line.find_connection(session) != nullptr) return "goes on";
    return status.sessions.empty() ? status.message : status.sessions[0].message;
  }

  Computer computer{*this, "Back office", "max@example.com"};
  // Has to stay below `computer`: members are initialised in the order of their declaration, and
  // logging in needs the finished computer.
  RegistrationState& state = computer.log_in();
  LinkId session;
};

TEST_F(Closing, means_what_the_reason_and_the_session_say) {
  using Record = PeerSessionRecord;
  const auto as_it_is = [](Record&) {};
  const auto unattended = [&](Record&) { state.line.remembered_codes[front_desk].unattended = true; };
  // The subscript alone creates an entry with default values, so a code is remembered but nothing
  // marks the computer as unattended.
  const auto attended = [&](Record&) { state.line.remembered_codes[front_desk]; };
  const auto without_picture = [](Record& record) { record.link.flags.broken.raise(); };
  const auto identified = [](Record& record) { record.peer_ticket.emplace(); };
  const auto stopped = [](Record& record) { record.request_peer_stop(); };
  // Applies `one` before `other`, and copies both, because the returned function is called long
  // after these parameters are gone.
  const auto both = [](auto one, auto other) { return [=](Record& record) { one(record), other(record); }; };
  const auto beside_colleague = [](Record& record) { record.is_colleague = true; };
  // Pretends that asking again began `time` ago. The table uses both sides of the limit: a refusal
  // after 59 s leads to another attempt, one after 60 s is final.
  const auto away_for = [&](Duration time) {
    // `time` is copied because the row calls this function after away_for has returned.
    return [&, time](Record& record) {
      unattended(record);
      state.line.ask_again_since[front_desk] = state.now().instant - time;
    };
  };
  const auto with_password_after = [&](Duration time) {  // the answer comes
    return [&, time](Record& record) {
      away_for(10s)(record);
      // Replaces the entry that away_for has just marked as unattended, so a remembered code is
      // all that is left.
      state.line.remembered_codes[front_desk] = {.code = SecretText("123456789abc")};
      // Only the age of this attempt decides now, as the 10 s above are well within the minute. A
      // refusal after 1500 ms leads to another attempt; one after 2 s counts as a person's answer.
      record.started_at -= time;
    };
  };
  // The queued question has the same target but a random entry, so it belongs to another session
  // with that computer.
  const auto beside_an_older_question = [&](Record&) {
    state.line.ask_again_queue.push_back({{.entry = Uuid::random(), .target = front_desk}, state.now().instant, {}});
  };
  // Here the queued question carries the entry of the session under test. That entry exists only
  // for a viewer, so a hosted row must not use this.
  const auto beside_its_question = [&](Record&) {
    const Uuid entry = computer.status().sessions[0].id;
    state.line.ask_again_queue.push_back({{.entry = entry, .target = front_desk}, state.now().instant, {}});
  };
  const auto not_shown_yet = [&](Record&) { show(Phase::negotiating); };
  // Several rows share a name, so the failure message adds the side. Neighbouring rows mostly
  // differ in one condition, which shows what tips the result: with the picture gone, a
  // disconnected viewer asks again if the computer is unattended and stays closed if it is
  // attended.
  const struct {
    const char* name;
    bool is_host;
    std::function<void(Record&)> prepare;
    CloseReason reason;
    std::string expected;
  } cases[] = {
      {"hosted", true, as_it_is, CloseReason::requested, "Session closed: Requested"},
      {"hosted for long", true, as_it_is, CloseReason::expired, "The support session reached its 2-hour limit."},
      {"only the service is lost", true, as_it_is, CloseReason::disconnected, "goes on"},
      {"only the service is lost", false, unattended, CloseReason::disconnected, "goes on"},
      {"the picture, too", true, without_picture, CloseReason::disconnected, "Session closed: Disconnected"},
      {"the picture, too", false, both(attended, without_picture), CloseReason::disconnected,
       "Session closed: Disconnected"},
      {"the picture, too", false, both(unattended, without_picture), CloseReason::disconnected, asks_again},
      {"the picture, too, of a session that was joined", false,
       both(unattended, both(without_picture, beside_colleague)), CloseReason::disconnected,
       "Session closed: Disconnected"},
      {"the picture, too, while the session before is still asked for", false,
       both(unattended, both(without_picture, beside_an_older_question)), CloseReason::disconnected, asks_again},
      {"the next attempt, too", false, both(unattended, both(without_picture, beside_its_question)),
       CloseReason::disconnected, asks_again},
      {"the picture, and then the host says so", false, both(unattended, without_picture), CloseReason::requested,
       asks_again},
      {"ended by the host's person", false, unattended, CloseReason::requested, "Session closed: Requested"},
      {"ended by the host's person soon after it was away", false, away_for(1s), CloseReason::requested,
       "Session closed: Requested"},
      {"ended before there was a picture", false, both(away_for(1s), not_shown_yet), CloseReason::requested,
       asks_again},
      {"ended for good", false, both(unattended, without_picture), CloseReason::expired,
       "The support session reached its 2-hour limit."},
      {"stopped here", false, both(unattended, stopped), CloseReason::requested, "Session closed: Requested"},
      {"refused while it starts", false, away_for(59s), CloseReason::rejected, asks_again},
      {"refused while it starts, over a satellite", false, with_password_after(1500ms), CloseReason::rejected,
       asks_again},
      {"refused by a person", false, with_password_after(2s), CloseReason::rejected, "Session closed: Rejected"},
      {"refused later", false, away_for(60s), CloseReason::rejected, "Session closed: Rejected"},
      {"switched without an identity", true, as_it_is, CloseReason::switched, "Session closed: Switched"},
      {"switched", true, identified, CloseReason::switched, "Switching sides"},
      {"switched while the person here ends it", true, both(identified, stopped), CloseReason::switched,
       "Session closed: Switched"},
  };
  for (const auto& one : cases) {
    // Preparation comes after add_session, which would otherwise wipe the remembered codes and
    // queued questions that the row sets up.
    one.prepare(add_session(one.is_host));
    run(handle(state, server::Closed{session, one.reason}));
    EXPECT_EQ(outcome(), one.expected) << one.name << (one.is_host ? ", host" : ", viewer");
  }
  // A closing message with an id that nobody here uses must leave the running session alone.
  add_session(true);
  run(handle(state, server::Closed{LinkId::random(), CloseReason::requested}));
  EXPECT_EQ(outcome(), "goes on");
}

TEST_F(Closing, is_told_by_the_connection_itself) {
  const std::string failure = "The peer connection failed";
  const session::Ending broken{Cause::broken, failure};
  const struct {
    const char* name;
    bool is_unattended, is_stopped_here;
    session::Ending ending;
    std::string expected, said;
  } cases[] = {
      {"told to end", false, false, {}, "Session closed; ready for a new connection", "close "},
      {"failed", false, false, broken, failure, "close "},
      {"failed where nobody has to agree", true, false, broken, asks_again, "close "},
      {"given up where nobody has to agree", true, false, {Cause::given_up, failure}, asks_again, "close "},
      {"stopped here", true, true, broken, "Session closed: Requested", ""},
  };
  // Every row runs once for each side, as the two sides may read and say different things about
  // the same ending.
  for (const auto& one : cases) {
    for (const bool is_host : {true, false}) {
      PeerSessionRecord& record = add_session(is_host);
      // Must follow add_session, which clears the remembered codes.
      if (one.is_unattended) state.line.remembered_codes[front_desk].unattended = true;
      if (one.is_stopped_here) record.request_peer_stop();
      // Drops what was said during the setup, so that the check below sees only what the handler
      // sends.
      said(state);
      run(handle(state, command::PeerEnded{one.ending, session}));
      // Only the viewer asks again. For a broken connection to an unattended computer the viewer
      // reads that it is asking again, while the host reads "The peer connection failed".
      const bool comes_back = one.expected == asks_again && is_host;
      EXPECT_EQ(outcome(), comes_back ? failure : one.expected) << one.name << is_host;
      // A host says nothing yet when its connection breaks, but does say "close " when it was
      // given up. The viewer says "close " in both cases.
      const bool is_told_later = is_host && one.ending.cause == Cause::broken;  // when the viewer knows it, too
      EXPECT_EQ(said(state), is_told_later ? "" : one.said) << one.name << is_host;
    }
  }
}

TEST_F(Closing, is_no_word_of_the_person_when_the_computer_goes_offline) {
  add_session(true);
  // Without this flag the same ending makes the host say "close ", as the first row of the table
  // above shows.
  computer.registration.stopping.raise();
  said(state);
  run(handle(state, command::PeerEnded{{}, session}));
  EXPECT_EQ(said(state), "");
}

TEST_F(Closing, of_a_new_connection_leaves_the_one_before) {
  PeerSessionRecord& record = add_session(false);
  const LinkId renewed = LinkId::random();
  start_peer_link_handover(record, renewed, state.now().instant);
  run(handle(state, server::Closed{renewed, CloseReason::disconnected}));
  EXPECT_EQ(outcome(), "goes on");
  // The failed attempt is over, so a new handover is needed before the next ending can be tried on
  // it.
  start_peer_link_handover(record, renewed, state.now().instant);
  run(handle(state, command::PeerEnded{{Cause::broken, "failed"}, renewed}));
  EXPECT_EQ(outcome(), "goes on");

  // The person at the host may have ended the session just then, and wants nobody back.
  state.line.remembered_codes[front_desk].unattended = true;
  start_peer_link_handover(record, renewed, state.now().instant);
  run(handle(state, server::Closed{renewed, CloseReason::requested}));
  EXPECT_EQ(outcome(), "goes on");
  // The computer is marked as unattended, so a broken connection would normally lead to another
  // attempt. The request to close that came over the new connection has to be remembered, and the
  // plain failure text shows that it was.
  run(handle(state, command::PeerEnded{{Cause::broken, "failed"}, session}));
  EXPECT_EQ(outcome(), "failed");
}

TEST_F(Closing, of_one_session_never_concerns_another) {
  start_peer_link_handover(add_session(true), LinkId::random(), state.now().instant);
  // Kept aside, because the next add_session writes a new id into `session`.
  const LinkId hosted = session;
  // The key has to match the host identity in the message below, which is issued for the same
  // "Front desk".
  add_session(false).verified_peer = key_of("Front desk").public_key();
  // The service gives a new connection the name of the other session.
  run(handle(state, server::Restarted{.previous = session,
                                      .session = hosted,
                                      .nonce = {1},
                                      .controller_identity = ticket_of("Back office", "max@example.com"),
                                      .host_identity = ticket_of("Front desk")}));
  // The id now stands for two connections, and outcome() looks at the viewer's session.
  run(handle(state, server::Closed{hosted, CloseReason::requested}));
  EXPECT_EQ(outcome(), "goes on");
}

TEST_F(Closing, of_a_connection_that_was_replaced_leaves_a_session_that_waits_for_the_service) {
  PeerSessionRecord& record = add_session(false);
  const LinkId before = session;
  session = LinkId::random();
  start_peer_link_handover(record, session, state.now().instant);
  // Only the new id waits for the service. The ending of the replaced connection is therefore not
  // taken here, which the false result shows, while the same ending under the new id closes the
  // session.
  state.resumed_sessions.push_back({session, state.now().instant});
  EXPECT_FALSE(run(handle_held_command(state, command::PeerEnded{{}, before})));
  EXPECT_EQ(outcome(), "goes on");
  EXPECT_TRUE(run(handle_held_command(state, command::PeerEnded{{}, session})));
  EXPECT_EQ(outcome(), "The session ended while the connection service restarted");
}

TEST_F(Closing, by_the_person_is_not_put_down_to_a_service_that_was_away) {
  for (const bool is_host : {true, false}) {
    add_session(is_host);
    state.resumed_sessions.push_back({session, state.now().instant});
    // The removal has to come first: the ending that follows is the same as in the test above, yet
    // it must read "Session ended" and not blame the restarted service.
    EXPECT_TRUE(run(handle_held_command(state, command::RemoveColleague{session})));
    EXPECT_TRUE(run(handle_held_command(state, command::PeerEnded{{}, session})));
    EXPECT_EQ(outcome(), "Session ended") << is_host;
  }
}

TEST_F(Closing, may_cross_the_word_that_a_session_goes_on) {
  const LinkId unknown = LinkId::random();
  // No session has this id any more, but the word about it must still clear the sign of
  // reconnecting.
  state.resumed_sessions.push_back({unknown, state.now().instant});
  computer.change([](EngineSharedState& shared) { shared.status.reconnecting = true; });
  run(handle(state, server::Resumed{unknown}));
  EXPECT_FALSE(computer.status().reconnecting);
}

TEST_F(Closing, is_announced_when_a_password_has_served_its_time) {
  add_session(false);
  // 61 seconds are announced as 2 minutes, so minutes are rounded up.
  run(handle(state, server::SessionEnding{session, 61}));
  const session::EngineStatus status = computer.status();
  EXPECT_EQ(status.sessions.at(0).message,
            "This support session ends in 2 minutes (support password limit). Ask for a new password to continue.");
  // Allows the test up to two of the 61 seconds to get here.
  EXPECT_GE(status.sessions.at(0).password_session->seconds_left.value(), 59u);
  computer.change([](EngineSharedState& shared) {
    EXPECT_GT(shared.sessions.at(0).message_stays_until, SteadyClock::now()) << "or the next picture hides it";
  });
}

}  // namespace
}  // namespace zelto::registration
