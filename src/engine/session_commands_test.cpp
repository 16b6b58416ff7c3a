/*
 * Plays the registration for an engine and checks what each session command answers and what it
 * posts. The sender of the registration queue lies in the shared state and the fixture holds the
 * receiver; ask() makes a call and then turns the posted commands into words. One large table
 * resets the state for each row, applies a change built from small state functions and compares a
 * single string. The tests after it look at effects which that string does not show, such as
 * leftover sessions, raised stop flags and the marker for unattended access.
 */
#include <fmt/format.h>

#include "base/overloaded.hpp"
#include "engine/engine_test.hpp"
#include "media/display_selection.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/seat.hpp"
#include "session/requests/post_command.hpp"
#include "session/requests/unattended_off.hpp"

namespace zelto::engine {
namespace {

using namespace std::chrono_literals;
namespace command = session::command;

// The engine's own number in these tests. It has nine digits, as the commands demand, so a request
// to it is refused for being this device and not for its form.
constexpr std::uint32_t this_computer = 200'000'001;
// The peer of a viewed session unless a row says otherwise, and the computer named in the
// invitations.
constexpr std::uint32_t other_computer = 200'000'002;
// decision() sends this id by default and unattended_choice() stores the same one, so the two
// agree unless a row changes one of them.
constexpr const char* display = "dxgi:0:0:screen";

// Only the last byte is set, which gives each small number one fixed id.
Uuid id_of(std::uint8_t last) {
  Uuid id;
  id.bytes[15] = last;
  return id;
}

/// Ids as "#7", so that a table can hold them.
std::string shown(const Uuid& id) {
  // Builds the id anew from its last byte and compares. id_of(11) is shown as "#11", while an id
  // with other bytes set, such as a random one, becomes "a new session".
  return id == id_of(id.bytes[15]) ? fmt::format("#{}", id.bytes[15]) : "a new session";
}

/// What the registration is asked, in words.
std::string tell(const session::RegistrationCommand& posted) {
  // The word brings its own leading space, so a flag that is not set leaves no trace: "unattended
  // on" against plain "unattended".
  const auto flag = [](bool is_set, const char* word) { return is_set ? std::string(" ") + word : std::string(); };
  return std::visit(
      Overloaded{
          [&](const command::Request& c) {
            // With a code this reads "request 200000002 with a1B2c3D4e5F6". The code appears in
            // full so that a row can check that it was passed on unchanged.
            return fmt::format("request {}{}{}", c.target, c.code ? " with " + std::string(c.code->view()) : "",
                               flag(c.unattended, "unattended"));
          },
          [&](const command::SetUnattended& c) { return "unattended" + flag(c.enabled, "on"); },
          [&](const command::CheckPairing& c) { return c.confirm ? "pair " + shown(*c.confirm) : "check pairing"; },
          [&](const command::QueryPresence& c) { return fmt::format("presence of {}", c.connections.size()); },
          [&](const command::PrewarmTransport& c) { return "prewarm" + flag(c.asked, "asked"); },
          [&](const command::StopPrewarm&) { return std::string("stop prewarm"); },
          [&](const command::ChangeSupportCode& c) { return "code" + flag(c.required, "required"); },
          [&](const command::Decide& c) { return "decide" + flag(c.decision.accept, "accept"); },
          [&](const command::RemoveColleague& c) { return "end " + shown(c.session); },
          [&](const command::AskAgain& c) { return "ask again " + shown(c.entry); },
          [&](const command::RenewConnection& c) { return "renew " + shown(c.session); },
          [&](const command::InviteColleague& c) {
            // Relies on one of the two being set: the user is read only when there is no device.
            return fmt::format("invite {} {}{}", c.device ? std::to_string(*c.device) : shown(*c.user),
                               shown(c.session), flag(c.control, "control"));
          },
          [&](const command::JoinSession& c) { return "join " + shown(c.invitation); },
          [&](const command::SwitchSides& c) { return "switch " + shown(c.session); },
          [&](const command::DecideJoin& c) {
            return "join request " + shown(c.request) + flag(c.accept, "accept") + flag(c.control, "control");
          },
          [&](const auto&) { return std::string("something that no command posts"); },
      },
      posted);
}

/// A registered computer whose registration a test plays.
class SessionCommands : public TestEngine {
protected:
  SessionCommands() { register_device(); }

  void register_device(std::size_t room = session::registration_queue_capacity) {
    // Each registration gets a new queue, so commands left over from an earlier row cannot show up
    // in the next answer.
    auto queue = async::make_queue<session::RegistrationCommand>(room);
    posted_ = std::move(queue.receiver);
    change([&](EngineSharedState& shared) {
      // One engine serves all rows of a table, so whatever a row may have changed is put back
      // here. The stopping flag is replaced by a new one, since an earlier call may have raised
      // it.
      shared.sessions.clear();
      shared.status = {};
      shared.link = {};
      shared.linked_session.reset();
      shared.stopping = {};
      shared.status.phase = Phase::ready;
      shared.status.host = this_computer;
      shared.commands = std::move(queue.sender);
    });
  }

  /// The answer, and after an arrow what the registration was asked.
  std::string ask(const char* name, const std::string& arguments) {
    std::string answer = call(name, arguments.c_str()).second;
    // An id in text form has 36 characters and its quotes make 38. Its value is random, so a
    // quoted answer of that length is reduced to words that a table can hold.
    if (answer.size() == 38 && answer.front() == '"') answer = "an id";
    while (posted_) {
      // Takes without waiting, so only commands that were posted by the time the call returned are
      // counted. Several appear in the order in which they were posted.
      auto next = posted_.try_take();
      if (!next || !*next) break;
      answer += " -> " + tell(**next);
    }
    return answer;
  }

  std::string message() const { return std::string(*status()["message"].text()); }

  async::QueueReceiver<session::RegistrationCommand> posted_;
};

// States of the tables below.

void nothing(EngineSharedState&) {}
// Without a sender there is no registration to post to, which the commands report as a
// disconnected service.
void unregistered(EngineSharedState& shared) {
  shared.commands = {};
}
void busy(EngineSharedState& shared) {
  // A queue without room makes a post fail as busy, which the commands tell apart from a missing
  // registration.
  shared.commands = async::make_queue<session::RegistrationCommand>(0).sender;
}
// Leaves the queue in place, so only the phase speaks against a command. Stopping a prewarm is
// still posted in this state, while starting one is not.
void offline(EngineSharedState& shared) {
  shared.status.phase = Phase::offline;
}

// The three ids are kept apart by tens: entry 1 has the id #1, the session #11 and the consent
// #21. An expected "#11" thus shows that a command posted the session's id, even when it was
// called with that of the entry.
SessionEntry& add_viewed(EngineSharedState& shared, std::uint8_t id = 1, std::uint32_t peer = other_computer) {
  SessionEntry& entry = shared.sessions.emplace_back(peer);
  entry.id = id_of(id);
  entry.session = id_of(id + 10);
  entry.consent = id_of(id + 20);
  entry.phase = Phase::active;
  entry.peer_features = {"join", "switch"};
  return entry;
}
void viewing(EngineSharedState& shared) {
  add_viewed(shared);
}

// This computer is asked to share its screen and has not answered yet. Session and consent are
// both #7, so one number serves the commands that name either.
void asked_for_consent(EngineSharedState& shared) {
  shared.status.session = shared.status.consent = id_of(7);
  shared.status.sharing = true;
  shared.status.phase = Phase::incoming;
  shared.follow_session_change();
  shared.link.stop.emplace();
}
// The same session after it was accepted. Only the phase and the features of the peer differ, so a
// decision now comes too late.
void hosting(EngineSharedState& shared) {
  asked_for_consent(shared);
  shared.status.phase = Phase::active;
  shared.status.peer_features = {"join", "switch"};
}

/// Does the first thing and then the second.
auto with(void (*first)(EngineSharedState&), auto second) {
  // The order matters when both touch the same field. The first has to be a plain function, so a
  // lambda that captures something can only stand second.
  return [=](EngineSharedState& shared) {
    first(shared);
    second(shared);
  };
}
// Adds the viewed session itself. Together with viewing() there would be two sessions, which some
// commands refuse for that reason alone.
auto entry_with(auto change) {
  return [=](EngineSharedState& shared) { change(add_viewed(shared)); };
}
auto status_with(auto change) {
  return [=](EngineSharedState& shared) { change(shared.status); };
}

// Gives only the member, without braces, so that it can be joined with others into one object.
std::string session(int id) {
  return fmt::format(R"("session":"{}")", id_of(static_cast<std::uint8_t>(id)).text());
}
// The defaults describe a decision that goes through: the session of asked_for_consent(), the
// usual display, confirmed and with control. A row then spoils a single argument to see its
// refusal.
std::string decision(bool accept, const char* source = display, bool confirm = true, bool control = true) {
  return fmt::format(
      R"({{"decision":{{{},"accept":{},"source":"{}","confirm":{},"control":{},"clipboard":false,"files":false}}}})",
      session(7), accept, source, confirm, control);
}

TEST_F(SessionCommands, answer_each_state_with_its_sentence) {
  const auto waits_again = [](SessionEntry& entry) { entry.reconnect_failed = true; };
  const auto prompt = [](auto& status) { status.pairing = wire::PairingPrompt{id_of(5), "Helper", "Customer"}; };
  // An unattended session whose owner has already chosen a display and control. The decision has
  // to match both: another display, or control that differs either way, is refused as a changed
  // permission.
  const auto unattended_choice = [](bool control) {
    return with(asked_for_consent, status_with([=](auto& status) {
                  status.unattended_session = status.unattended_enabled = true;
                  status.unattended_display = {display, control};
                }));
  };
  // Invitation #4 with a time at which it runs out. One row passes the present second, and that
  // already counts as expired.
  const auto invitation = [](std::uint64_t expires_at) {
    return [=](auto& status) { status.invitations = {{id_of(4), other_computer, {}, 3, true, false, expires_at}}; };
  };
  const auto invited = invitation(unix_seconds() + 100);
  const std::string invitation_4 = fmt::format(R"({{"invitation":"{}"}})", id_of(4).text());
  const std::string confirm_5 = fmt::format(R"({{"confirmation":"{}"}})", id_of(5).text());
  const auto one = [](int id) { return "{" + session(id) + "}"; };
  const auto invite = [](int id, const std::string& whom) {
    // `whom` brings its own leading comma. Leaving it empty or putting both a device and a user
    // into it gives the two rows where the choice is not clear.
    return "{" + session(id) + ",\"control\":true" + whom + "}";
  };
  const std::string by_device = ",\"device\":200000003";
  const auto consent = [](int id) {
    return fmt::format(R"({{"consent":"{}"}})", id_of(static_cast<std::uint8_t>(id)).text());
  };
  const std::string join_7 = "{" + session(7) + R"(,"accept":true,"control":false})";
  const auto join_request = [](auto& status) { status.join_request = {id_of(7), 3, 4, true, false}; };
  const auto colleague = [](auto& status) { status.colleagues = {{id_of(7), 3, true, Phase::active}}; };
  // Holds 64 numbers, one of 100000000 and 63 of 999999999, and is left open at the end. Closing
  // it gives the longest list allowed, and one more number before the bracket makes it too long.
  // The repeated numbers are counted singly.
  const std::string full_list = [] {
    std::string hosts = R"({"hosts":[100000000)";
    for (int i = 0; i < 63; ++i) hosts += ",999999999";
    return hosts;
  }();

  // Some rows show which check comes first. For remote_request with host 1, a password of 11
  // characters is refused for its length, and one of 12 lets the bad number come to light. A valid
  // password sent along with "unattended" wins, and the posted request no longer carries that
  // flag.
  const struct {
    const char* name;
    // A viewed session can be named in two ways: remote_restart and remote_close with #1, the
    // entry, or with #11, the session, post the same command.
    std::string arguments;
    // Applied to a computer that has just been registered and is ready. Where a state joins a good
    // session with unregistered or busy, the session passes its checks and the failed post decides
    // the answer.
    Change state;
    // "null -> renew #11" means that the call succeeded and posted one command. A sentence without
    // an arrow also asserts that nothing was posted, so a refusal that still reached the
    // registration would fail the row.
    std::string expected;
  } cases[] = {
      {"remote_request", R"({"host":99999999})", nothing, "Enter a nine-digit Zelto connection ID"},
      {"remote_request", R"({"host":1000000000})", nothing, "Enter a nine-digit Zelto connection ID"},
      {"remote_request", R"({"host":100000000})", nothing, "an id -> request 100000000"},
      {"remote_request", R"({"host":999999999,"unattended":true})", nothing, "an id -> request 999999999 unattended"},
      {"remote_request", R"({"host":1,"password":"a1B2c3D4e5F"})", nothing, "Enter the 12-character one-time password"},
      {"remote_request", R"({"host":1,"password":"a1B2c3D4e5F6"})", nothing, "Enter a nine-digit Zelto connection ID"},
      {"remote_request", R"({"host":200000002,"password":"a1B2c3D4e5F6","unattended":true})", nothing,
       "an id -> request 200000002 with a1B2c3D4e5F6"},
      {"remote_request", R"({"host":200000001})", nothing,
       "The device must be Ready and the destination must be another device"},
      {"remote_request", R"({"host":200000002})", offline,
       "The device must be Ready and the destination must be another device"},
      {"remote_request", R"({"host":200000002})", unregistered, "Connect this device first"},
      {"remote_request", R"({"host":200000002})", viewing,
       R"({"hint":"already_connected","max":64,"message":"You already have a session with this device."})"},

      {"remote_restart", one(1), viewing, "null -> renew #11"},
      {"remote_restart", one(11), viewing, "null -> renew #11"},
      {"remote_restart", one(1), nothing, "Only an active remote viewer can renew this connection"},
      {"remote_restart", one(7), hosting, "Only an active remote viewer can renew this connection"},
      {"remote_restart", one(1), entry_with([](auto& entry) { entry.phase = Phase::negotiating; }),
       "Only an active remote viewer can renew this connection"},
      {"remote_restart", one(1),
       entry_with([](auto& entry) { entry.link.renewal_not_before = SteadyClock::now() + 20s; }),
       "Wait 30 seconds between connection renewals"},
      {"remote_restart", one(1), with(viewing, unregistered), "The device is disconnected"},
      {"remote_restart", one(1), with(viewing, busy), "The connection service is busy"},

      {"remote_reconnect", one(1), entry_with(waits_again), "null -> ask again #1"},
      {"remote_reconnect", one(1), nothing, "This session has already closed"},
      {"remote_reconnect", one(1), viewing, "This session is not waiting to be asked again"},
      {"remote_reconnect", one(1), with(unregistered, entry_with(waits_again)),
       "The connection service is disconnected"},
      {"remote_reconnect", one(1), with(busy, entry_with(waits_again)), "The connection service is busy; try again"},

      {"remote_switch_sides", one(1), viewing, "null -> switch #11"},
      {"remote_switch_sides", one(7), hosting, "null -> switch #7"},
      {"remote_switch_sides", one(7), with(hosting, status_with(colleague)),
       "Sides can be switched in a running session between two people"},
      {"remote_switch_sides", one(1), entry_with([](auto& entry) { entry.joined_session = true; }),
       "Sides can be switched in a running session between two people"},
      {"remote_switch_sides", one(1), entry_with([](auto& entry) { entry.peer_features = {"switches"}; }),
       "Sides can be switched in a running session between two people"},
      {"remote_switch_sides", one(3), nothing, "Sides can be switched in a running session between two people"},
      {"remote_switch_sides", one(1), with(viewing, [](auto& shared) { add_viewed(shared, 2, 3); }),
       "Close the other sessions before switching sides"},
      {"remote_switch_sides", one(7), with(hosting, viewing), "Close the other sessions before switching sides"},
      {"remote_switch_sides", one(1), with(viewing, unregistered), "The device is disconnected"},

      {"remote_decide", decision(true), asked_for_consent, "null -> decide accept"},
      {"remote_decide", decision(false), asked_for_consent, "null -> decide"},
      {"remote_decide", decision(true), nothing, "This invitation is no longer pending"},
      {"remote_decide", decision(true), hosting, "This invitation is no longer pending"},
      {"remote_decide", decision(true, "dxgi-all"), asked_for_consent,
       "Select and confirm the source to share before Accept"},
      {"remote_decide", decision(true, display, false), asked_for_consent,
       "Select and confirm the source to share before Accept"},
      {"remote_decide", decision(true), unattended_choice(true), "null -> decide accept"},
      {"remote_decide", decision(true, display, true, false), unattended_choice(false), "null -> decide accept"},
      {"remote_decide", decision(true), unattended_choice(false), "Unattended sharing permission changed"},
      {"remote_decide", decision(true, display, true, false), unattended_choice(true),
       "Unattended sharing permission changed"},
      {"remote_decide", decision(true, "dxgi:0:1:other"), unattended_choice(true),
       "Unattended sharing permission changed"},
      {"remote_decide", decision(true),
       with(asked_for_consent, status_with([](auto& status) { status.unattended_session = true; })),
       "Unattended sharing permission changed"},
      {"remote_decide", decision(true), with(asked_for_consent, unregistered), "The device is disconnected"},
      {"remote_decide", decision(true), with(asked_for_consent, busy), "The connection service is busy"},
      {"remote_decide", decision(false), with(asked_for_consent, busy),
       "Invitation rejected locally; the connection service is busy"},

      {"remote_close", one(1), viewing, "null -> end #11"},
      {"remote_close", one(11), viewing, "null -> end #11"},
      {"remote_close", one(7), hosting, "null -> end #7"},
      {"remote_close", one(3), hosting, "This session has already closed"},
      {"remote_close", one(1), entry_with([](auto& entry) { entry.ended = true; }), "This session has already closed"},
      {"remote_close", one(1), with(viewing, unregistered),
       "Sharing stopped locally; the connection service is disconnected"},
      {"remote_close", one(7), with(hosting, busy), "Sharing stopped locally; the connection service is busy"},
      {"remote_stop_session", consent(21), viewing, "null -> end #11"},
      {"remote_stop_session", consent(7), hosting, "null -> end #7"},
      {"remote_stop_session", consent(8), hosting, "This accepted connection has already closed"},
      {"remote_stop_session", consent(7), status_with([](auto& status) { status.consent = id_of(7); }),
       "This connection has already closed"},

      {"remote_invite", invite(1, by_device), viewing, "null -> invite 200000003 #11 control"},
      {"remote_invite", invite(1, fmt::format(R"(,"user":"{}")", id_of(6).text())), viewing,
       "null -> invite #6 #11 control"},
      {"remote_invite", invite(1, ""), viewing, "Choose a colleague or enter the Remote ID of their computer"},
      {"remote_invite", invite(1, by_device + fmt::format(R"(,"user":"{}")", id_of(6).text())), viewing,
       "Choose a colleague or enter the Remote ID of their computer"},
      {"remote_invite", invite(1, ",\"device\":99999999"), viewing, "Enter a nine-digit Remote ID"},
      {"remote_invite", invite(1, ",\"device\":200000002"), viewing, "This is the computer you are helping"},
      {"remote_invite", invite(7, by_device), hosting, "Colleagues can be invited into a running session you started"},
      {"remote_invite", invite(1, by_device), entry_with([](auto& entry) { entry.joined_session = true; }),
       "Colleagues can be invited into a running session you started"},
      {"remote_invite", invite(1, by_device), entry_with([](auto& entry) { entry.switched = true; }),
       "Colleagues can be invited after switching back: right now you are viewing the technician's screen"},

      {"remote_join", invitation_4, status_with(invited), "null -> join #4"},
      {"remote_join", invitation_4, nothing, "This invitation has expired"},
      {"remote_join", invitation_4, status_with(invitation(unix_seconds())), "This invitation has expired"},
      {"remote_join", invitation_4, with(hosting, status_with(invited)),
       "Finish the current session before joining a colleague"},
      {"remote_join", invitation_4, with(viewing, status_with(invited)),
       "Finish the current session before joining a colleague"},
      {"remote_join", invitation_4, with(unregistered, status_with(invited)), "Connect this device first"},
      {"remote_dismiss_invitation", invitation_4, nothing, "null"},

      {"remote_decide_join", join_7, status_with(join_request), "null -> join request #7 accept"},
      {"remote_decide_join", join_7, nothing, "This request is no longer pending"},
      {"remote_remove_colleague", one(7), status_with(colleague), "null -> end #7"},
      {"remote_remove_colleague", one(7), nothing, "This colleague has already left"},

      {"remote_presence", full_list + "]}", nothing, "null -> presence of 64"},
      {"remote_presence", full_list + ",999999999]}", nothing, "Invalid device list"},
      {"remote_presence", R"({"hosts":[99999999]})", nothing, "Invalid device list"},
      {"remote_presence", R"({"hosts":[]})", nothing, "null -> presence of 0"},
      {"remote_presence", R"({"hosts":[]})", offline, "null"},
      {"remote_presence", R"({"hosts":[]})", unregistered, "Connect this device first"},

      {"remote_pairing", "{}", nothing, "null -> check pairing"},
      {"remote_pairing", confirm_5, status_with(prompt), "null -> pair #5"},
      {"remote_pairing", confirm_5, nothing, "Check for a current pairing request before confirming"},
      {"remote_pairing", "{}", hosting, "Make this computer available to check device pairing"},
      {"remote_pairing", R"({"confirmation":"5"})", nothing, "Missing or invalid argument: confirmation"},

      {"remote_support_code", R"({"required":true})", nothing, "null -> code required"},
      {"remote_support_code", R"({"required":false})", nothing, "null -> code"},
      {"remote_support_code", R"({"required":true})", hosting,
       "Make this computer available before changing its one-time password"},

      {"remote_prewarm", R"({"on":true})", nothing, "null -> prewarm asked"},
      {"remote_prewarm", R"({"on":true})", offline, "null"},
      {"remote_prewarm", R"({"on":true})", busy, "null"},
      {"remote_prewarm", R"({"on":false})", offline, "null -> stop prewarm"},
      {"remote_prewarm", R"({"on":false})", unregistered, "null"},
  };
  for (const auto& [name, arguments, state, expected] : cases) {
    // Rows must not depend on each other, so each starts from the same state whatever the one
    // before it did.
    register_device();
    change(state);
    EXPECT_EQ(ask(name, arguments), expected) << name << " " << arguments;
  }
}

TEST_F(SessionCommands, a_request_that_cannot_be_made_leaves_no_session) {
  // The invitation is valid for another 100 seconds, so the full queue is all that stops either
  // command.
  change(with(busy, status_with([](auto& status) {
                status.invitations = {{id_of(4), other_computer, {}, 3, true, false, unix_seconds() + 100}};
              })));
  EXPECT_EQ(ask("remote_request", R"({"host":200000002})"), "The connection service is busy");
  EXPECT_EQ(ask("remote_join", fmt::format(R"({{"invitation":"{}"}})", id_of(4).text())),
            "The connection service is busy");
  // Neither failed command may leave an entry behind, as the next request to that computer would
  // be answered as already connected.
  EXPECT_TRUE(status()["sessions"].array()->empty());
  EXPECT_EQ(status()["invitations"].array()->size(), 1u) << "the person can try again";
}

/// Whatever becomes of the message, nobody sees the screen any longer.
TEST_F(SessionCommands, a_rejection_or_an_end_holds_at_once) {
  const std::string end = "{" + session(7) + "}";
  const struct {
    const char* name;
    std::string arguments;
    void (*state)(EngineSharedState&);
  } cases[] = {{"remote_decide", decision(false), asked_for_consent}, {"remote_close", end, hosting}};
  for (const auto& [name, arguments, state] : cases) {
    // Tries each command with a queue that works, one that is full and none at all, six
    // combinations in total.
    for (const auto& service : {nothing, busy, unregistered}) {
      register_device();
      const async::StopFlag stop;
      change(with(state, service));
      // Has to follow the state, which puts a stop flag of its own into the link. The test keeps
      // this one to see it raised after the call.
      change([&](EngineSharedState& shared) { shared.link.stop = stop; });
      // The answer is left aside, because it differs with the service. What must hold in each case
      // is the raised flag and the closing phase.
      ask(name, arguments);
      EXPECT_TRUE(stop.is_raised()) << name;
      EXPECT_EQ(status()["phase"].text(), "closing") << name;
    }
  }
}

/// A screen for the engine that is made after it.
struct Screen {
  Screen() { ::setenv("DISPLAY", server.display().c_str(), 1); }
  ~Screen() { ::unsetenv("DISPLAY"); }
  const platform::VirtualServer server;
};

// Screen comes before the engine among the bases, since the engine and there_ below both need
// DISPLAY to be set already.
class UnattendedSharing : Screen, public SessionCommands {
protected:
  std::string turn_on(const std::string& source) {
    return ask("remote_unattended", fmt::format(R"({{"source":"{}","control":true}})", source));
  }
  std::string turn_off() { return ask("remote_unattended", R"({"control":false})"); }

  // The id of a display that the scripted server really offers, in contrast to the made-up ones
  // that the tests try.
  const std::string there_ = media::first_display_id(*platform::this_seat()).value();
};

TEST_F(UnattendedSharing, needs_a_display_that_is_there) {
  // Takes what follows the last colon, the part of the id that names the display. Joined below
  // with the numbers 3 and 4 it is still accepted, so the name has to match and the numbers need
  // not.
  const std::string name = there_.substr(there_.rfind(':') + 1);
  for (const std::string& source : {std::string("anything"), std::string("dxgi-all"), std::string("dxgi:0:0:gone")}) {
    EXPECT_EQ(turn_on(source), "Select an available display first") << source;
  }
  EXPECT_EQ(turn_on("qa-relay-fixture"), "The view-only QA test window is unavailable");
  change(offline);
  EXPECT_EQ(turn_on(there_), "Make this computer available before enabling unattended sharing");
  // Brings the computer back from being offline; otherwise the next calls would be refused for
  // that and not judged by their display.
  register_device();
  EXPECT_EQ(turn_on("dxgi:3:4:" + name), "null -> unattended on") << "its numbers may have changed";
  // The call before was only posted and no registration has confirmed it. Even so, turning it on a
  // second time is refused.
  EXPECT_EQ(turn_on(there_), "Turn off unattended sharing and wait for confirmation before enabling it");
}

TEST_F(UnattendedSharing, can_be_turned_off_at_any_time) {
  // There is nothing to post while it is off, but the marker is still left behind for the next
  // start.
  EXPECT_EQ(turn_off(), "null") << "it is off";
  EXPECT_TRUE(session::unattended_access_turned_off());
  EXPECT_EQ(turn_on(there_), "null -> unattended on");
  // Turning it on clears the marker at once, without waiting for the registration to confirm.
  EXPECT_FALSE(session::unattended_access_turned_off());
  EXPECT_EQ(turn_off(), "null -> unattended");
  // The enabling is still unconfirmed at this point, and the pending state records that the
  // disabling came after it.
  EXPECT_EQ(status()["unattended_pending"].text(), "disabling_after_enable");
  EXPECT_TRUE(session::unattended_access_turned_off());

  // The status as it stands once sharing has been confirmed, which no registration does here by
  // itself.
  const auto enabled = [&](EngineSharedState& shared) {
    shared.status.unattended_enabled = true;
    shared.status.unattended_display = {there_, true};
  };
  register_device();
  // Without a registration the call still succeeds, posts nothing and leaves the phase alone.
  change(with(unregistered, enabled));
  EXPECT_EQ(turn_off(), "null");
  EXPECT_EQ(status()["phase"].text(), "ready");

  register_device();
  change(with(hosting, enabled));
  // Marks the running session as an unattended one. It is then ended first, and only after that is
  // the registration told to turn sharing off.
  change([](EngineSharedState& shared) { shared.status.unattended_session = true; });
  EXPECT_EQ(turn_off(), "null -> end #7 -> unattended") << "colleagues, too";

  const async::StopFlag stop;
  register_device();
  change(with(hosting, enabled));
  change([&](EngineSharedState& shared) { shared.status.unattended_session = true, shared.link.stop = stop; });
  // Comes last, so the session and the stop flag are in place and only the queue is exchanged.
  // Neither the end nor the change can be posted now.
  change(busy);
  EXPECT_EQ(turn_off(), "Unattended sharing stopped. The broker queue was busy, so this computer is going offline.");
  EXPECT_TRUE(stop.is_raised());
  change([](EngineSharedState& shared) {
    // Since the message could not go out, the engine as a whole is told to stop, and the status no
    // longer shows sharing as on.
    EXPECT_TRUE(shared.stopping.is_raised());
    EXPECT_FALSE(shared.status.unattended_enabled || shared.status.unattended_display);
  });
}

/// What the next start finds has to be what the last call left here.
TEST_F(UnattendedSharing, crossing_calls_leave_the_marker_right) {
  // Two of the four threads turn sharing on and two turn it off, and their order is left open.
  // Twenty rounds give different orders a chance to occur.
  for (int round = 0; round < 20; ++round) {
    register_device();
    std::vector<std::thread> people;
    for (int i = 0; i < 4; ++i) {
      people.emplace_back([&, i] {
        const std::string on = fmt::format(R"({{"source":"{}","control":true}})", there_);
        // Uses call() and not ask(), because ask() also empties posted_, which the threads would
        // then share.
        call("remote_unattended", i % 2 == 0 ? on.c_str() : R"({"control":false})");
      });
    }
    for (std::thread& person : people) person.join();
    // Either outcome is fine as long as both sides agree: a display in the status goes with no
    // marker, and none goes with a marker. Both are read while the shared state is locked.
    change([](EngineSharedState& shared) {
      const bool is_on = shared.status.unattended_display.has_value();
      if (is_on)
        EXPECT_FALSE(session::unattended_access_turned_off());
      else
        EXPECT_TRUE(session::unattended_access_turned_off());
    });
  }
}

}  // namespace
}  // namespace zelto::engine
