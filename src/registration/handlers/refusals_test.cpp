/*
 * Checks to which open question a refusal is charged and what the person reads then. The fixture
 * logs in one computer, and the tests put questions straight into its registration state, feed
 * error answers to the handler and compare the resulting text, the messages sent and what is still
 * open. Since a refusal uses up what it is charged to, the order of the calls within a test is
 * part of what is checked.
 */
#include "registration/road_test.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using wire::ServiceErrorCode;

constexpr ServiceErrorCode all_codes[] = {ServiceErrorCode::forbidden, ServiceErrorCode::busy,
                                          ServiceErrorCode::unavailable, ServiceErrorCode::invalid};

// Holds a logged-in computer and helpers that open questions without a real exchange. The state is
// a reference into the computer's registration, so computer has to be declared before it.
class Refusals : public RoadTest {
protected:
  /// What the person reads after the service has refused something, or why the registration ends.
  std::string refuse(ServiceErrorCode code) {
    // Old texts are wiped first, so an empty result means that this refusal showed nothing, not
    // that an earlier text was left over.
    computer.change([](EngineSharedState& shared) {
      shared.status.message.clear();
      shared.status.invite_message.reset();
      shared.status.last_refusal.reset();
    });
    try {
      run(handle(state, server::Error{code}));
    } catch (const EngineError& failure) {
      // An exception would end the registration; its text is returned like a shown message, so the
      // tests can compare both kinds in the same way.
      return failure.what();
    }
    const session::EngineStatus status = computer.status();
    // The invitation text goes first, then the last refusal, then the general status, so a test
    // sees one text even if several are set.
    if (status.invite_message) return *status.invite_message;
    return status.last_refusal ? status.last_refusal->message : status.message;
  }

  // Replaces the shown sessions by one outgoing entry and puts a matching request into the pending
  // ones, as if it had just been sent. Nothing goes over the connection, so a later "request " in
  // the sent messages comes from the handler.
  Uuid open_request(bool unattended = false) {
    Uuid entry;
    computer.change([&](EngineSharedState& shared) {
      shared.sessions.clear();
      entry = open_outgoing_session(shared.sessions, front_desk);
    });
    state.pending_requests.prepare({.entry = entry,
                                    .target = front_desk,
                                    .unattended = unattended,
                                    .device_key = PublicKey(),
                                    .sent_at = state.now().instant});
    return entry;
  }

  /// A session that waits for its relays.
  PeerSessionRecord accepted_session(bool is_host) {
    // One random id serves as both peer and link, which is enough for lookups by either. The
    // binding is what makes the record count as waiting for its relays.
    const LinkId id = LinkId::random();
    PeerSessionRecord record{.peer_id = id, .is_host = is_host, .binding = Digest(), .link = {id}};
    record.started_at = record.linked_at = record.link.since = state.now().instant;
    return record;
  }

  Computer computer{*this, "Back office", "max@example.com"};
  RegistrationState& state = computer.log_in();
};

TEST_F(Refusals, each_open_question_has_its_sentence) {
  using Sentences = std::array<std::string, 4>;  // for the codes in their order
  const auto pending = [&] { open_request(); };
  const auto beside_another = [&] {
    open_request();
    // This runs once for each of the four codes, so the check keeps the list at one session. That
    // session waits for relays too, but the request is settled first and leaves it alone.
    if (state.line.further_sessions.empty()) state.line.further_sessions.push_back(accepted_session(false));
  };
  const std::string denied =
      "Connection request denied. Check the device’s company access and one-time password, then try again.";
  const std::string unavailable =
      "The remote device is not available to you. Ask the other person to make their computer available. If it is "
      "online, your account may not be assigned to that device’s company: check Manage devices and company.";
  const std::string invalid = "The connection request was invalid. Check the ID and one-time password, then try again.";
  // Each case gives a label for failures, a step that opens the question, and four sentences in
  // the order of all_codes.
  const struct {
    const char* open;
    std::function<void()> prepare;
    Sentences expected;
  } cases[] = {
      {"a request",
       pending,
       {denied, "The remote device is busy. Wait for its current request or session to finish, then try again.",
        unavailable, invalid}},
      {"a request beside a session",
       beside_another,
       {denied,
        "No new session could be started: that computer is busy, or your company's plan allows no more sessions at the "
        "same time than you have open now. End one of your sessions or ask your administrator about the plan, then try "
        "again.",
        unavailable, invalid}},
      {"an invitation",
       [&] { state.invitation_pending = true; },
       {"The invitation could not be sent", "No more colleagues can join this session right now",
        "The computer you are helping cannot receive colleagues (it needs a newer Zelto Remote)",
        "The invitation could not be sent"}},
      {"a switch of sides",
       [&] { state.pending_switch.emplace(); },
       {"Sides could not be switched", "Sides cannot be switched while a colleague is connected",
        "The other side needs a newer Zelto Remote to switch sides", "Sides could not be switched"}},
  };
  for (const auto& [open, prepare, expected] : cases) {
    for (std::size_t i = 0; i < 4; ++i) {
      // Opened anew for each code, because the refusal before has used the question up. The
      // session left over from the second case does no harm to the later ones: invitations and
      // switches come before waiting relays.
      prepare();
      EXPECT_EQ(refuse(all_codes[i]), expected[i]) << open;
    }
  }
}

TEST_F(Refusals, concern_the_first_thing_that_is_open) {
  constexpr const char* no_relay = "The relay service is unavailable; screen sharing has not started";
  // Six things are opened here, in no particular order, and six refusals follow. Each has to
  // settle one of them in the handler's order: held session, request, invitation, switch, early
  // lease, main session.
  state.resumed_sessions.push_back({LinkId::random(), state.now().instant});
  const LinkId host = state.line.main_session.emplace(accepted_session(true)).session_id();
  run(bind_session_record(computer.registration, *state.line.main_session));
  open_request();
  state.invitation_pending = true;
  state.pending_switch.emplace();
  state.relay_requests.mark_early(LinkId::random(), state.now().instant);
  // Reading what was sent empties the record, so later comparisons see only what the refusals
  // cause.
  said(state);

  refuse(ServiceErrorCode::busy);
  EXPECT_TRUE(state.resumed_sessions.empty());
  EXPECT_NE(refuse(ServiceErrorCode::busy), "");
  EXPECT_EQ(state.pending_requests.size(), 0u);
  EXPECT_EQ(refuse(ServiceErrorCode::busy), "No more colleagues can join this session right now");
  EXPECT_EQ(refuse(ServiceErrorCode::busy), "Sides cannot be switched while a colleague is connected");
  // The early mark belongs to a random session that the line does not know, so it is dropped
  // without a new request, and nothing is sent.
  EXPECT_EQ(refuse(ServiceErrorCode::busy), "") << "the relays can be asked for later";
  EXPECT_EQ(said(state), "");
  EXPECT_EQ(refuse(ServiceErrorCode::busy), no_relay);
  EXPECT_FALSE(state.line.main_session);
  EXPECT_EQ(said(state), "close ");
  EXPECT_TRUE(state.recent_session_ids.contains(host, state.now().instant));

  // The main session is gone by now, so the deadline is the first thing open. The refusal clears
  // it, and the next one can reach the further session.
  state.authorization_deadline.emplace();
  EXPECT_EQ(refuse(ServiceErrorCode::busy), "Device authorization renewal was refused; reconnecting");
  state.line.further_sessions.push_back(accepted_session(false));
  EXPECT_EQ(refuse(ServiceErrorCode::unavailable), no_relay);
  EXPECT_TRUE(state.line.further_sessions.empty());
}

TEST_F(Refusals, of_a_session_that_has_ended_meanwhile_touch_nothing_else) {
  const BootInstant now = state.now().instant;
  // Puts a session both on the line and among the held ones, with a chosen time of asking, since
  // that time decides whose refusal comes first.
  const auto hold = [&](BootInstant asked_at) {
    const LinkId session = state.line.further_sessions.emplace_back(accepted_session(false)).session_id();
    state.resumed_sessions.push_back({session, asked_at});
    return session;
  };
  const LinkId ended = hold(now - 2s);
  const LinkId other = hold(now - 1s);
  // The older session ends here while its answer is still due. The first refusal then belongs to
  // it, as 2s ago is before the other's 1s, and the other session must survive.
  run(handle_held_command(state, session::command::PeerEnded{{}, ended}));
  EXPECT_EQ(refuse(ServiceErrorCode::unavailable), "");
  EXPECT_TRUE(state.line.find_connection(other));
  refuse(ServiceErrorCode::unavailable);
  EXPECT_FALSE(state.line.find_connection(other));
  // With both questions settled, a third refusal has nothing to belong to and ends the
  // registration.
  EXPECT_EQ(refuse(ServiceErrorCode::unavailable), "Connection service rejected an operation: Unavailable");
}

TEST_F(Refusals, that_come_late_are_no_surprise) {
  state.local_stop_at = state.now().instant - 14s;
  // Twice, because the time of the local stop is not used up by the first refusal.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(refuse(ServiceErrorCode::forbidden), "") << "of several things that ended here";
  EXPECT_EQ(refuse(ServiceErrorCode::invalid), "") << "just registered";
  // Exactly 15s is already too old, as the handler compares with less than; time that passes
  // during the test only adds to it.
  state.local_stop_at = state.now().instant - 15s;
  EXPECT_EQ(refuse(ServiceErrorCode::forbidden), "Connection service rejected an operation: Forbidden");
  state.ready_at = state.now().instant - 15s;
  EXPECT_EQ(refuse(ServiceErrorCode::invalid), "Connection service rejected an operation: Invalid");
}

TEST_F(Refusals, give_a_busy_service_rest_from_what_can_wait) {
  for (const Duration pause : {1s, 2s, 4s, 4s}) {
    const BootInstant begin = state.now().instant;
    EXPECT_EQ(refuse(ServiceErrorCode::busy), "");
    // The handler reads the clock somewhere between begin and the check, so the end of the pause
    // is bounded from both sides instead of compared exactly.
    EXPECT_GE(state.busy_until, begin + pause);
    EXPECT_LE(state.busy_until, state.now().instant + pause);
  }
  // Asked during the last 4s pause, so the query has to stay among the later ones even when
  // sending is tried.
  run(handle(state, session::command::QueryPresence{{front_desk}}));
  run(send_later_queries(state));
  EXPECT_TRUE(state.presence_queries.empty());
  const auto pass_pause = [&] {
    // As long as the longest pause, so one skip ends any of them.
    computer.registration.core.account->clock.skip(4s);
    run(send_later_queries(state));
  };
  pass_pause();
  EXPECT_EQ(state.presence_queries.size(), 1u);

  // The query sent just now is open when the service says busy. It must go back to the later ones
  // and be sent again after the pause.
  EXPECT_EQ(refuse(ServiceErrorCode::busy), "");
  EXPECT_TRUE(state.presence_queries.empty()) << "the next answer is not for this one";
  pass_pause();
  EXPECT_EQ(state.presence_queries.size(), 1u);
}

TEST_F(Refusals, of_a_busy_service_keep_no_visitors_out) {
  computer.change([](auto& shared) { shared.status.unattended_pending = session::UnattendedChange::enabling; });
  state.wants_visits = true;
  EXPECT_EQ(refuse(ServiceErrorCode::busy), "");
  const auto ask_again = [&] {
    run(ask_again_for_visits(state));
    return said(state);
  };
  said(state);
  EXPECT_EQ(ask_again(), "") << "the answer may still be on its way";
  // Ends the pause by hand, so that only the missing answer to the ping could still hold the
  // question back.
  state.busy_until = BootClock::now();
  state.pinged_at = BootClock::now();
  // The loop below reads until the connection has had an answer no older than the ping. Only after
  // that is the question about visits expected to go out, and just once.
  run(state.connection.ping());
  while (state.connection.last_answered() < state.pinged_at) state.connection.try_take();
  EXPECT_EQ(ask_again(), "configure_unattended ");
  EXPECT_EQ(ask_again(), "");
}

TEST_F(Refusals, of_new_keys_leave_the_session_alone) {
  PeerSessionRecord& record = state.line.further_sessions.emplace_back(accepted_session(false));
  // Without a binding the session does not wait for relays, so the first refusal finds nothing
  // open and ends the registration. A noted renewal attempt is the only difference before the
  // second, which is swallowed.
  record.binding.reset();
  EXPECT_EQ(refuse(ServiceErrorCode::unavailable), "Connection service rejected an operation: Unavailable");
  record.renewal_attempted_at = state.now().instant;
  EXPECT_EQ(refuse(ServiceErrorCode::unavailable), "");
}

TEST_F(Refusals, the_person_is_asked_where_nobody_is_let_in_unseen) {
  const Uuid entry = open_request(true);
  said(state);
  refuse(ServiceErrorCode::unavailable);
  EXPECT_EQ(said(state), "request ");
  const session::SessionSnapshot shown = computer.status().sessions.at(0);
  EXPECT_EQ(shown.message, "This computer is not set up for unattended access; asking the person there");
  EXPECT_TRUE(shown.unattended_refused && !shown.unattended_session);
  // The second question runs under the same entry. Taking it out here also clears the way for the
  // request opened next.
  EXPECT_EQ(state.pending_requests.take_oldest_sent()->entry, entry);

  // An attended request is what remains after the person has been asked, so its refusal must not
  // send another one.
  open_request(false);
  refuse(ServiceErrorCode::unavailable);
  EXPECT_EQ(said(state), "") << "once is enough";
}

}  // namespace
}  // namespace zelto::registration
