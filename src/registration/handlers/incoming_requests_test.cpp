/*
 * Plays requests against a logged-in computer and checks both what the person sees and what the
 * service is told. The ask helper condenses the two into one string, the phase followed by the
 * words sent, which most of the expectations compare. The fixture builds requests that pass
 * verification, and the tests then spoil single fields. Sessions are set up by writing to the
 * record directly, so that a test can start in the middle of one.
 */
#include "platform/folders.hpp"
#include "registration/handlers/colleagues.hpp"
#include "registration/road_test.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::Phase;

class IncomingRequests : public RoadTest {
protected:
  // The connection, account and identity all come from one ticket, so the request verifies as it
  // stands; changing a single one of them is enough to have it declined.
  server::Consent request(std::string_view device = "Back office", std::optional<std::string> email = {}) {
    const wire::DeviceTicket ticket = ticket_of(device, email);
    return {.session = LinkId::random(),
            .requester_connection = ticket.identity.connection_id,
            .requester = ticket.identity.profile,
            .requester_identity = ticket};
  }

  /// What the person sees, what the service is told, or why the registration ends.
  std::string ask(server::Consent request) {
    // Takes away what was sent before, so that the result holds only what this request causes.
    said(state);
    try {
      run(handle(state, std::move(request)));
    } catch (const EngineError& failure) {
      return failure.what();
    }
    // Each word sent ends in a space. "incoming " therefore means that the person is asked and
    // nothing was sent, and "ready decide " that the request was answered without being shown.
    return std::string(json::word_of(host.status().phase)) + " " + said(state);
  }

  // Clears the record and the status together, because the phase is kept in the shared status and
  // would outlast the record.
  void forget_session() {
    state.line.main_session.reset();
    host.change([](EngineSharedState& shared) {
      shared.status.phase = Phase::ready;
      shared.status.session.reset();
      shared.follow_session_change();
    });
  }

  /// A running session with the back office.
  PeerSessionRecord& run_session(bool is_unattended) {
    server::Consent technician = request();
    technician.unattended = is_unattended;
    EXPECT_EQ(ask(technician), "incoming ");
    PeerSessionRecord& record = *state.line.main_session;
    // Stands in for the person's decision and the service's answer, neither of which is played
    // here. The grants name a source, as a session to nothing would be refused.
    record.consent = Consent::accepted;
    record.grants = {.session = technician.session, .source = "dxgi:0:0:screen", .confirm = true, .control = true};
    record.link.signals = async::make_queue<wire::Signal>(1).sender;
    return record;
  }

  void allow_unattended() {
    host.change([](EngineSharedState& shared) {
      shared.status.unattended_enabled = true;
      // A real display with control, so allow_visit takes this choice and does not look for the
      // first display.
      shared.status.unattended_display = {"dxgi:0:0:screen", true};
    });
  }

  void tell_of_password(bool required = true) {
    // Goes through the real handler, so whether the code counts still depends on the marker for a
    // one-time password.
    run(handle(state, server::SupportCode{.required = required, .code = {}}));
  }

  /// Somebody wanted one a minute ago, and it has served since.
  void use_up_password() {
    // The marker file has to exist already, since setting the time of a file that is not there
    // throws. In the table below, the case before the one that calls this has set it.
    const auto marker = *platform::identity_folder() / "one-time-password";
    std::filesystem::last_write_time(marker, std::filesystem::file_time_type::clock::now() - 1min);
    tell_of_password(false);
  }

  // Declared before state, which refers into it and is initialised by logging it in.
  Computer host{*this, "Front desk", "max@example.com"};
  RegistrationState& state = host.log_in();
};

// The cases share one computer and run in order; only the session is forgotten between them. The
// last one is let in because allow_unattended ran in an earlier case, and the startup ticket
// version, once set, stays, which is why those cases come last.
TEST_F(IncomingRequests, reach_the_person_or_are_turned_down) {
  using Request = server::Consent;
  const auto nothing = [] {};
  const auto as_startup_host = [&] { state.device.ticket.version = 2; };
  const auto as_it_is = [](Request&) {};
  const auto unattended = [](Request& request) { request.unattended = true; };
  const struct {
    const char* name;
    std::function<void()> prepare;
    std::function<void(Request&)> change;
    std::string expected;
  } cases[] = {
      {"somebody asks", nothing, as_it_is, "incoming "},
      {"nobody is let in unseen", nothing, unattended, "ready decide "},
      {"nobody here wanted a password", [&] { tell_of_password(); }, unattended, "ready decide "},
      {"a password lets in", [&] { session::set_one_time_password_marker(true), tell_of_password(); }, unattended,
       "deciding "},
      {"nobody here wanted another one", [&] { use_up_password(), tell_of_password(); }, unattended, "ready decide "},
      {"nobody has to be asked", [&] { allow_unattended(); }, unattended, "deciding "},
      {"no identity", nothing, [](Request& request) { request.requester_identity.reset(); }, "ready decide "},
      {"another account", nothing, [](Request& request) { request.requester = {}; }, "ready decide "},
      {"another computer", nothing, [](Request& request) { ++request.requester_connection; }, "ready decide "},
      {"the sides are to be switched", nothing, [](Request& request) { request.switched = {{}, back_office}; },
       "ready decide "},
      {"a colleague without a session", nothing, [](Request& request) { request.joining = {{}, {}, 7, true}; },
       "ready decide "},
      {"nobody sits here", as_startup_host, as_it_is, "ready decide "},
      {"nobody sits here", as_startup_host, unattended, "deciding "},
  };
  for (const auto& [name, prepare, change, expected] : cases) {
    forget_session();
    prepare();
    Request asked = request();
    // Applied to a fresh request after the preparation, so each case spoils only its own copy.
    change(asked);
    EXPECT_EQ(ask(asked), expected) << name;
  }
}

TEST_F(IncomingRequests, without_an_account_come_from_people_who_are_told) {
  host.registration.mode = mode::SupportHost{};
  // The version of a startup host, which alone would take unattended requests only. The support
  // mode outweighs it, so the results are the other way round.
  state.device.ticket.version = 2;
  allow_unattended();
  server::Consent asked = request();
  asked.unattended = true;
  EXPECT_EQ(ask(asked), "ready decide ");
  EXPECT_EQ(ask(request()), "incoming ");
}

TEST_F(IncomingRequests, said_twice_are_one) {
  const server::Consent asked = request();
  EXPECT_EQ(ask(asked), "incoming ");
  // The repeated request neither changes the phase nor sends an answer, which would show as a
  // decide.
  EXPECT_EQ(ask(asked), "incoming ");
  state.take_session(asked.session);
  forget_session();
  // The id is still known after its session has been taken away, so a late repetition is ignored
  // and not even declined.
  EXPECT_EQ(ask(asked), "ready ") << "it is over";
}

TEST_F(IncomingRequests, are_answered_only_by_a_word_about_them) {
  // Only the second request is ever put to the computer, so a decision about the first names a
  // session that is not in the line.
  const server::Consent withdrawn = request(), present = request("Pia's laptop", "ada@example.com");
  EXPECT_EQ(ask(present), "incoming ");
  const auto accept = [&](const server::Consent& asked) {
    run(handle(state, command::Decide{{.session = asked.session, .accept = true, .source = "dxgi:0:0:screen"}}));
    return said(state);
  };
  EXPECT_EQ(accept(withdrawn), "");
  EXPECT_EQ(accept(present), "decide ");
}

// Each case starts from a consent that would be accepted and spoils one part of it. The last one
// spoils nothing, which shows that the setup itself is sound.
TEST_F(IncomingRequests, begin_a_session_only_as_the_person_has_agreed) {
  const auto nothing = [](PeerSessionRecord&, server::Accepted&) {};
  const struct {
    const char* name;
    std::function<void(PeerSessionRecord&, server::Accepted&)> change;
    const char* expected;
  } cases[] = {
      {"not yet", [](auto& record, auto&) { record.consent = Consent::asking; },
       "A broker response cannot grant or extend local sharing consent"},
      {"long ago", [](auto& record, auto&) { *record.consent_at -= 30s; },
       "A broker response cannot grant or extend local sharing consent"},
      {"to nothing", [](auto& record, auto&) { record.grants.source.clear(); }, "Missing local sharing consent"},
      {"to somebody else", [](auto& record, auto&) { record.verified_peer = {}; },
       "Peer identity changed; request a fresh connection"},
      {"elsewhere", [&](auto&, auto& accepted) { accepted.host_identity = ticket_of("Back office"); },
       "The accepted session does not belong to this account and device"},
      {"yes", nothing, "fine"},
  };
  for (const auto& [name, change, expected] : cases) {
    forget_session();
    const server::Consent asked = request();
    EXPECT_EQ(ask(asked), "incoming ");
    PeerSessionRecord& record = *state.line.main_session;
    record.consent = Consent::accepted;
    // Consent has an age: the case that moves this back by 30 s is refused like one without
    // consent.
    record.consent_at = state.now().instant;
    record.grants.source = "dxgi:0:0:screen";
    server::Accepted accepted{asked.session, {1}, asked.requester_identity, state.device.ticket};
    change(record, accepted);
    // Spawned and waited for, so that a failure can be read from the outcome and compared.
    const auto outcome = runtime_.spawn(handle(state, std::move(accepted))).wait();
    EXPECT_STREQ(outcome.failure() ? outcome.failure()->what() : "fine", expected) << name;
    // A session object exists exactly when the acceptance went through, so a refused one leaves
    // nothing behind.
    EXPECT_EQ(record.session != nullptr, !outcome.failure()) << name;
  }
}

// A busy error and relay details that come before the decision must not end the request. The
// details arrive twice, first without a signal queue and then with one, and neither time may the
// handler fail.
TEST_F(IncomingRequests, outlast_a_refusal_of_something_else) {
  state.service_early_ice = true;
  const server::Consent asked = request();
  EXPECT_EQ(ask(asked), "incoming ice ");
  run(handle(state, server::Error{wire::ServiceErrorCode::busy}));
  run(handle(state, server::Ice{asked.session, {}}));
  EXPECT_EQ(host.status().phase, Phase::incoming);
  state.line.main_session->link.signals = async::make_queue<wire::Signal>(1).sender;
  run(handle(state, server::Ice{asked.session, {}}));  // it was asked for once more, and is not needed now
}

TEST_F(IncomingRequests, to_change_sides_come_from_the_session_before) {
  const auto ask_to_change = [&](const Uuid& previous, bool is_unattended) {
    server::Consent asked = request();
    asked.switched = {previous, back_office};
    asked.unattended = is_unattended;
    return ask(asked);
  };
  const auto close = [&](const LinkId& session, wire::CloseReason reason) {
    run(handle(state, server::Closed{session, reason}));
  };
  said(state);
  // No session is running, so the announced switch is answered with a close.
  run(handle(state, server::Switched{LinkId::random(), LinkId::random(), back_office}));
  EXPECT_EQ(said(state), "close ") << "there was none";
  const LinkId first = run_session(false).session_id(), second = LinkId::random();
  close(first, wire::CloseReason::switched);
  // The switch is announced after the first session has closed for it, and the new session is then
  // closed on request. That ends the claim to switch, so the later request with the first id is
  // declined.
  run(handle(state, server::Switched{first, second, back_office}));
  close(second, wire::CloseReason::requested);
  EXPECT_EQ(ask_to_change(first, false), "ready decide ") << "the person here has ended it";

  const LinkId third = run_session(false).session_id();
  // As a viewer, this computer has given no grants that could carry over, and the switch is the
  // other side's wish. The request therefore waits for the person.
  state.line.main_session->is_host = false;  // so nothing was allowed
  close(third, wire::CloseReason::switched);
  EXPECT_EQ(ask_to_change(third, true), "incoming ");
  // The request was marked unattended, but a side switch takes its admission from the session
  // before and not from that mark.
  EXPECT_FALSE(host.status().unattended_session);
}

TEST_F(IncomingRequests, may_come_from_colleagues) {
  PeerSessionRecord& main = run_session(false);
  // The request starts out as a valid invitation by the technician, and change spoils it or leaves
  // it. "incoming " alone means that the person is asked, as a refusal would add a decide.
  const auto join = [&](auto change) {
    server::Consent asked = request("Pia's laptop", "ada@example.com");
    asked.joining = {main.peer_id, {}, back_office, true};
    change(asked);
    const std::string answer = ask(asked);
    return answer == "incoming " ? "asks the person" : answer;
  };
  // The phase is that of the main session, which a refused colleague leaves as it was.
  const std::string no = "incoming decide ";
  EXPECT_EQ(join([](auto& asked) { asked.joining->session = {}; }), no);
  EXPECT_EQ(join([](auto& asked) { asked.joining->inviter_connection = front_desk; }), no);
  EXPECT_EQ(join([](auto& asked) { asked.requester = {}; }), no);
  EXPECT_EQ(join([](auto& asked) { asked.unattended = true; }), no);
  EXPECT_EQ(join([](auto& asked) { asked.joining.reset(); }), no) << "a second technician";
  EXPECT_EQ(join([](auto& asked) { asked.joining.reset(), asked.unattended = true; }), no) << "somebody sits here";
  // None of the refused requests may leave a record behind.
  EXPECT_TRUE(state.colleague_sessions.empty());
  main.link.session_id = LinkId::random();  // the session has been renewed, and either id may name it
  for (const Uuid& session : {main.peer_id, Uuid(main.session_id())}) {
    state.colleague_sessions.clear();
    EXPECT_EQ(join([&](auto& asked) { asked.joining->session = session; }), "asks the person");
  }
  // The last pass of the loop has left this colleague in the list, so the same computer is turned
  // down.
  EXPECT_EQ(join([](auto&) {}), no) << "is here already";

  // The oldest question is shown until it is answered.
  const Uuid first = host.status().join_request->session;
  // Built by hand as a second open question, with one id for both the request and the link, so
  // that the order of the questions can be checked.
  PeerSessionRecord& second = state.colleague_sessions.emplace_back();
  second.join_request.emplace().session = second.link.session_id = LinkId::random();
  run(show_colleagues(state));
  EXPECT_EQ(host.status().join_request->session, first);
  run(handle(state, command::DecideJoin{true, true, first}));
  // Once the first question is answered, the next in the list takes its place in the status.
  EXPECT_EQ(host.status().join_request->session, state.colleague_sessions[1].session_id());
  EXPECT_TRUE(host.status().colleagues.at(0).control);

  forget_session();
  run_session(false);
  // The colleagues belonged to the session that was forgotten, so they are removed although a new
  // main session is running.
  run(watch_colleagues(state));
  EXPECT_TRUE(state.colleague_sessions.empty()) << "nobody let them into the next session";
}

// The results read "deciding decide " whether the second viewer is accepted or refused: the phase
// is the technician's, and both answers are sent as a decide. Only the list of colleagues tells
// them apart.
TEST_F(IncomingRequests, may_come_from_several_where_nobody_sits) {
  allow_unattended();
  server::Consent technician = request();
  technician.unattended = true;
  EXPECT_EQ(ask(technician), "deciding ");
  state.line.main_session->link.signals = async::make_queue<wire::Signal>(1).sender;
  server::Consent second = request("Pia's laptop", "ada@example.com");
  second.unattended = true;
  server::Consent stranger = second;
  // Without an account the requester no longer matches the identity in the ticket.
  stranger.requester = {};
  EXPECT_EQ(ask(stranger), "deciding decide ");
  EXPECT_TRUE(state.colleague_sessions.empty()) << "nobody has proved who that is";
  const wire::Joining invited{state.line.main_session->peer_id, {}, back_office, true};
  // Once without an invitation and once with one; both ways must lead to the same consent and the
  // same limit on control.
  for (const std::optional<wire::Joining>& joining : {std::optional<wire::Joining>(), std::optional(invited)}) {
    state.colleague_sessions.clear();
    second.joining = joining;
    EXPECT_EQ(ask(second), "deciding decide ");
    EXPECT_EQ(state.colleague_sessions.at(0).consent, Consent::accepted);
    EXPECT_FALSE(host.status().colleagues.at(0).control) << "no more than the technician may";
  }
}

}  // namespace
}  // namespace zelto::registration
