// What passes between the connection service and its devices, message by message. The registration and the sessions
// build on it.

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

#include "backend/service_config.hpp"
#include "registration/service_test.hpp"
#include "support/memory.hpp"
#include "wire/record_keys.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
namespace client = wire::client;
namespace server = wire::server;

// Lets tests play several devices against the local services, in typed messages. Each Device has
// its own line, and `hear` takes exactly the next message from it, so a test has to name all
// messages to one device in the order of their arrival, up to the last one it checks. Between two
// devices the order of hearing is free.
class ServiceDialogue : public ServiceTest {
protected:
  /// A registered device.
  class Device {
  public:
    // Logs in at once, so declaring a Device is what brings it online. Ticket and key are made
    // from the parameter `test`, because the member `test_` is declared after them and not yet set
    // at that point.
    Device(ServiceDialogue& test, std::string_view name, std::optional<std::string> email = {})
        : name(name), ticket(test.ticket_of(name, email)), key(key_of(name)), test_(test) {
      connect();
    }

    const std::string name;
    // Not const, unlike name and key: tests put a newer ticket here, and the next connect() logs
    // in with it.
    wire::DeviceTicket ticket;
    const SigningKey key;

    void connect() {
      line_ = test_.ServiceTest::connect();
      test_.run(log_in_device(*line_, ticket, signer_of(name)));
    }

    /// Returns when the service knows it.
    void lose_connection() {
      // The service may notice the dropped line a moment later. A test that went on at once could
      // act while the old line still counts.
      line_.reset();
      while (test_.control("ends").array()->empty()) std::this_thread::yield();
    }

    // Returns without waiting for an answer, so several messages can be under way before the first
    // `hear`.
    void say(wire::ClientMessage message) { test_.run(send_service_message(*line_, std::move(message))); }

    /// The next message, which has to be this one.
    template <class T>
    T hear() {
      // Index 1 is the timeout. Without it, a message that fails to come would block the test
      // instead of failing it by name.
      auto next = test_.run(async::race(*line_, async::after(2s)));
      if (next.index() == 1) throw std::runtime_error(name + " hears nothing");
      auto& message = std::get<0>(next).value();
      if (!std::holds_alternative<T>(message)) {
        throw std::runtime_error(name + " hears " + std::string(json::write(message).view().substr(0, 60)));
      }
      // Moved out, not copied. The test that counts copies of a support code in memory relies on
      // this.
      return std::get<T>(std::move(message));
    }

    wire::ServiceErrorCode refusal() { return hear<server::Error>().code; }

  private:
    ServiceDialogue& test_;
    std::optional<ServiceConnection> line_;
  };

  // The viewer learns the session's name from Requested and the host from Consent. Both have to be
  // heard here, or they would be in the way of the Accepted that accept() expects.
  static Uuid begin_session(Device& viewer, Device& host) {
    viewer.say(client::Request{host.ticket.identity.connection_id});
    const Uuid session = viewer.hear<server::Requested>().session;
    EXPECT_EQ(host.hear<server::Consent>().session, session);
    accept(viewer, host, session);
    return session;
  }

  /// Returns what both were told of each other.
  static server::Accepted accept(Device& viewer, Device& host, const Uuid& session) {
    // One decision brings an Accepted to both sides. The nonces have to agree, because each side's
    // proof is bound to a digest that includes the nonce.
    host.say(client::Decide{session, true});
    const auto accepted = viewer.hear<server::Accepted>();
    EXPECT_EQ(accepted.session, session);
    EXPECT_EQ(accepted.controller_identity, viewer.ticket);
    EXPECT_EQ(accepted.host_identity, host.ticket);
    EXPECT_EQ(host.hear<server::Accepted>().nonce, accepted.nonce);
    return accepted;
  }

  static void expect_closed(Device& device, const Uuid& session, wire::CloseReason reason) {
    const auto closed = device.hear<server::Closed>();
    EXPECT_EQ(closed.session, session);
    EXPECT_EQ(closed.reason, reason);
  }
};

// All twelve wishes are sent before the first answer is read, so the order of the answers is
// tested along with their content.
TEST_F(ServiceDialogue, each_wish_of_a_registration_has_one_answer_in_order) {
  Device device(*this, "Front desk");
  device.say(client::ConfigureUnattended{true});
  device.say(client::ConfigureSupportHost{false});
  // Brings four answers, for policy, earlyice, prewarm and renewagain. "join" has none, and
  // neither have AppVersion and Agent below: after RenewAgain the next thing heard is the
  // SupportCode.
  device.say(client::Capabilities{{"join", "policy", "earlyice", "prewarm", "renewagain"}});
  device.say(client::AppVersion{"2.2.9", "windows-x64"});
  device.say(client::Agent{"an inventory", std::nullopt});
  device.say(client::GenerateSupportCode{});
  device.say(client::ClearSupportCode{});
  device.say(client::CheckPairing{});
  device.say(client::Presence{{laptop, front_desk}});
  device.say(client::Ice{Uuid{}});
  device.say(client::Renew{*wire::encode_delegated_authorization(device.ticket)});
  device.say(client::Renew{"no ticket"});
  EXPECT_TRUE(device.hear<server::UnattendedStatus>().enabled);
  EXPECT_FALSE(device.hear<server::SupportHostStatus>().enabled);
  EXPECT_TRUE(device.hear<server::DevicePolicy>().unattended_allowed);
  device.hear<server::EarlyIce>();
  device.hear<server::Prewarm>();
  device.hear<server::RenewAgain>();
  EXPECT_EQ(device.hear<server::SupportCode>().code->size(), 12u);
  EXPECT_FALSE(device.hear<server::SupportCode>().required);
  EXPECT_FALSE(device.hear<server::PairingStatus>().confirmed);
  // Asked about two computers, of which this test has connected just the front desk.
  EXPECT_EQ(device.hear<server::Presence>().online, std::vector{front_desk});
  // The empty session name asks for a lease outside of a session. It lasts as long as the ticket.
  EXPECT_EQ(device.hear<server::Ice>().lease.expires_at, device.ticket.expires_at);
  EXPECT_EQ(device.hear<server::Renewed>().expires_at, device.ticket.expires_at);
  EXPECT_EQ(device.refusal(), wire::ServiceErrorCode::forbidden);
}

TEST_F(ServiceDialogue, two_devices_prove_themselves_to_each_other_and_part) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  viewer.say(client::Request{front_desk});
  const Uuid session = viewer.hear<server::Requested>().session;
  const auto consent = host.hear<server::Consent>();
  EXPECT_EQ(consent.session, session);
  EXPECT_EQ(consent.requester_connection, back_office);
  EXPECT_EQ(consent.requester_identity, viewer.ticket);
  EXPECT_FALSE(consent.unattended);
  const auto accepted = accept(viewer, host, session);

  const auto authorities = backend::authority_public_keys(backend::built_in_service_config());
  EXPECT_TRUE(verify_device_ticket(host.ticket, authorities, unix_seconds()));
  viewer.say(client::Ice{session});
  EXPECT_EQ(viewer.hear<server::Ice>().session, session);

  // The digest covers the session, the nonce and both tickets, the controller's first.
  const auto binding = attended_session_binding_digest(session, accepted.nonce, viewer.ticket, host.ticket);
  const wire::HelloContext context{viewer.key.public_key(), host.key.public_key(), binding};
  const auto hello = create_local_hello(context, wire::Role::controller, viewer.key, {7});
  viewer.say(client::Signal{session, hello.hello});
  // Line breaks, quotes and a two-byte UTF-8 character have to come through the JSON unchanged.
  viewer.say(client::Signal{session, wire::signal::Offer{"v=0\r\n \"\xc3\xbc\""}});
  viewer.say(client::Signal{session, wire::signal::IceCandidate{"{}"}});
  EXPECT_EQ(host.hear<server::Signal>().payload, wire::Signal(hello.hello));
  EXPECT_EQ(host.hear<server::Signal>().payload, wire::Signal(wire::signal::Offer{"v=0\r\n \"\xc3\xbc\""}));
  EXPECT_EQ(host.hear<server::Signal>().payload, wire::Signal(wire::signal::IceCandidate{"{}"}));

  host.say(client::Close{session});
  // Neither a second close nor a consent after the end may bring the host a message. If one did,
  // it would be heard in place of the Presence answer at the end.
  host.say(client::Close{session});
  host.say(client::Decide{session, true});
  expect_closed(viewer, session, wire::CloseReason::requested);
  expect_closed(host, session, wire::CloseReason::requested);
  host.say(client::Presence{});
  host.hear<server::Presence>();
}

TEST_F(ServiceDialogue, who_may_not_connect_is_told_why) {
  using Code = wire::ServiceErrorCode;
  Device viewer(*this, "Back office");
  // The host is not connected yet, hence unavailable. Once it is, the same request from this
  // viewer is not refused for that reason.
  viewer.say(client::Request{front_desk});
  EXPECT_EQ(viewer.refusal(), Code::unavailable);
  Device host(*this, "Front desk");
  Device stranger(*this, "Pia's laptop");

  const auto code_of = [&] {
    host.say(client::GenerateSupportCode{});
    return host.hear<server::SupportCode>().code.value();
  };
  const SecretText code = code_of();
  // The host has not sent ConfigureUnattended, so access without a question is unavailable. A
  // wrong code is forbidden and an unknown computer number is invalid. The stranger is refused
  // even with the right code.
  const struct {
    Device& viewer;
    wire::ClientMessage request;
    Code expected;
  } cases[] = {
      {viewer, client::RequestUnattended{front_desk}, Code::unavailable},
      {viewer, client::RequestWithCode{front_desk, SecretText("000000000000")}, Code::forbidden},
      {viewer, client::Request{7}, Code::invalid},
      {stranger, client::Request{front_desk}, Code::forbidden},
      {stranger, client::RequestWithCode{front_desk, code}, Code::forbidden},
  };
  // `asker` can still speak although the binding is const, because the member is a reference. None
  // of these requests may leave a session behind, or the viewer's next one would be refused as
  // busy.
  for (const auto& [asker, request, expected] : cases) {
    asker.say(request);
    EXPECT_EQ(asker.refusal(), expected) << json::write(request).view();
  }

  // The code still works after the failed tries above, so neither a wrong code nor the stranger's
  // attempt uses it up.
  viewer.say(client::RequestWithCode{front_desk, code});
  const Uuid session = viewer.hear<server::Requested>().session;
  EXPECT_TRUE(host.hear<server::Consent>().unattended) << "a code lets in without a question";
  viewer.say(client::Request{front_desk});
  EXPECT_EQ(viewer.refusal(), Code::busy);
  host.say(client::Decide{session, false});
  expect_closed(viewer, session, wire::CloseReason::rejected);
  // The same device as `stranger`, but with an email address given for its ticket.
  Device technician(*this, "Pia's laptop", "ada@example.com");
  technician.say(client::RequestWithCode{front_desk, code});
  EXPECT_EQ(technician.refusal(), Code::forbidden) << "the code is spent";
  host.lose_connection();
  host.connect();
  // Comes without being asked for when the host connects again. After ClearSupportCode, in the
  // first test, `required` is false instead.
  EXPECT_TRUE(host.hear<server::SupportCode>().required);
  viewer.say(client::RequestWithCode{front_desk, code});
  const Uuid again = viewer.hear<server::Requested>().session;
  EXPECT_EQ(host.hear<server::Consent>().session, again) << "who used it may come back";
  // The host gets no Closed for its own refusal: the next thing it hears is the SupportHostStatus
  // below.
  host.say(client::Decide{again, false});
  expect_closed(viewer, again, wire::CloseReason::rejected);

  host.say(client::ConfigureSupportHost{true});
  host.hear<server::SupportHostStatus>();
  // With support hosting on, even a valid code leads to a question at the host, unlike the first
  // use of a code above.
  viewer.say(client::RequestWithCode{front_desk, code_of()});
  EXPECT_FALSE(host.hear<server::Consent>().unattended);
}

#ifndef ZELTO_SANITIZED
/// The connection's own task wipes what it read when it reads on, a moment after it handed the message over.
void expect_copies(int expected, std::string_view trace) {
  // Counts up to 51 times and stops at the first match, so copies that go away a little late do
  // not fail the test.
  int found = test::count_in_memory(trace);
  for (int i = 0; i < 50 && found != expected; ++i) found = test::count_in_memory(trace);
  EXPECT_EQ(found, expected);
}

TEST_F(ServiceDialogue, a_one_time_code_leaves_nothing_in_memory) {
  Device device(*this, "Front desk");
  std::string trace;
  {
    device.say(client::GenerateSupportCode{});
    const auto message = device.hear<server::SupportCode>();
    // Kept outside the block, because it is searched for again after the message is gone. The one
    // copy expected now is the code in `message` itself.
    trace = test::trace_of(*message.code);
    expect_copies(1, trace);
    // Sending makes further copies, which have to vanish as well. Waiting for the refusal makes
    // sure that the service has answered before memory is searched.
    device.say(client::RequestWithCode{back_office, *message.code});
    device.refusal();
  }
  expect_copies(0, trace);
}
#endif

TEST_F(ServiceDialogue, a_session_is_renewed_under_a_new_name_and_can_go_back) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  const Uuid first = begin_session(viewer, host);

  // Both sides are told the same new name. The old one stays usable until the renewal holds, which
  // is why `first` can be restarted three times here.
  const auto restart = [&](const Uuid& previous) {
    viewer.say(client::Restart{previous});
    const auto restarted = viewer.hear<server::Restarted>();
    EXPECT_EQ(restarted.previous, previous);
    EXPECT_EQ(host.hear<server::Restarted>().session, restarted.session);
    return restarted.session;
  };
  const Uuid failed = restart(first);
  // Only the host is told. The viewer's next message is the Restarted of the following attempt.
  viewer.say(client::RenewalFailed{failed});
  expect_closed(host, failed, wire::CloseReason::disconnected);

  // An engine that cannot say this closes the new name.
  const Uuid abandoned = restart(first);
  host.say(client::Close{abandoned});
  expect_closed(viewer, abandoned, wire::CloseReason::disconnected);

  const Uuid second = restart(first);
  // The notice to the host carries the newest session name, `second`, and the whole new ticket, so
  // the host can replace the one it was told at the start.
  viewer.ticket = ticket_of("Back office");
  viewer.say(client::Renew{*wire::encode_delegated_authorization(viewer.ticket)});
  viewer.hear<server::Renewed>();
  const auto renewed = host.hear<server::PeerRenewed>();
  EXPECT_EQ(renewed.session, second);
  EXPECT_EQ(renewed.identity, viewer.ticket);

  // From here on a Close of the renewed name means the end of the session: both sides hear
  // `requested`. Before, the host's Close of `abandoned` reached the viewer as `disconnected`, and
  // `first` lived on.
  for (Device* device : {&host, &viewer}) {
    device->say(client::Capabilities{{"renewagain"}});
    device->hear<server::RenewAgain>();
  }
  viewer.say(client::Close{second});
  expect_closed(host, second, wire::CloseReason::requested);
  expect_closed(viewer, second, wire::CloseReason::requested);
}

TEST_F(ServiceDialogue, a_session_outlives_a_lost_connection) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  const Uuid session = begin_session(viewer, host);
  viewer.lose_connection();
  viewer.connect();
  viewer.say(client::Resume{session});
  // An unknown name is refused on its own and does not disturb the session resumed just before.
  viewer.say(client::Resume{Uuid::random()});
  EXPECT_EQ(viewer.hear<server::Resumed>().session, session);
  EXPECT_EQ(viewer.refusal(), wire::ServiceErrorCode::unavailable);
  EXPECT_EQ(host.hear<server::PeerRenewed>().identity, viewer.ticket);

  viewer.lose_connection();
  // The host renews while the viewer is away. The viewer then hears PeerRenewed right after
  // Resumed, which it did not the first time, when the host's ticket was unchanged.
  host.ticket = ticket_of("Front desk");
  host.say(client::Renew{*wire::encode_delegated_authorization(host.ticket)});
  host.hear<server::Renewed>();
  viewer.connect();
  viewer.say(client::Resume{session});
  viewer.hear<server::Resumed>();
  EXPECT_EQ(viewer.hear<server::PeerRenewed>().identity, host.ticket) << "it changed meanwhile";
  // Takes the notice that the viewer is back, so that the Closed below is the host's next message.
  host.hear<server::PeerRenewed>();

  // Shortens the time for which a session waits for a lost device, so that its end comes within
  // the 2 s that `hear` allows.
  control("hold_sessions", R"({"milliseconds":100})");
  viewer.lose_connection();
  expect_closed(host, session, wire::CloseReason::disconnected);
}

TEST_F(ServiceDialogue, a_session_is_resumed_by_the_name_that_the_device_knows) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  const Uuid session = begin_session(viewer, host);
  host.lose_connection();
  // The host is away and does not learn the new name. It has to be able to resume by the old one,
  // and it is answered with that same name.
  viewer.say(client::Restart{session});
  EXPECT_NE(viewer.hear<server::Restarted>().session, session);
  host.connect();
  host.say(client::Resume{session});
  EXPECT_EQ(host.hear<server::Resumed>().session, session);
}

TEST_F(ServiceDialogue, the_two_sides_can_switch) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  host.say(client::Capabilities{{"switch"}});
  const Uuid first = begin_session(viewer, host);
  viewer.say(client::SwitchSides{first});
  expect_closed(viewer, first, wire::CloseReason::switched);
  expect_closed(host, first, wire::CloseReason::switched);

  // The former host hears Switched where a viewer would hear Requested, and the former viewer gets
  // the question. The old session has to be closed on both sides first.
  const auto switched = host.hear<server::Switched>();
  EXPECT_EQ(switched.previous, first);
  EXPECT_EQ(switched.host, back_office);
  const auto consent = viewer.hear<server::Consent>();
  EXPECT_EQ(consent.session, switched.session);
  EXPECT_EQ(consent.requester_connection, front_desk);
  EXPECT_EQ(consent.switched, (wire::SwitchedFrom{first, back_office}));
  // The arguments change places: the former host is now the controller, and accept() checks the
  // two tickets accordingly.
  accept(host, viewer, switched.session);
}

TEST_F(ServiceDialogue, a_colleague_joins) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  Device colleague(*this, "Pia's laptop", "ada@example.com");
  const Uuid session = begin_session(viewer, host);
  viewer.say(client::Invite{session, std::nullopt, laptop, true});
  EXPECT_EQ(viewer.refusal(), wire::ServiceErrorCode::unavailable) << "the host knows nothing of colleagues";

  host.say(client::Capabilities{{"join"}});
  // "join" has no answer of its own. The Presence answer shows that the service has read the
  // host's Capabilities before the invitation comes in on the viewer's line.
  host.say(client::Presence{});
  host.hear<server::Presence>();
  viewer.say(client::Invite{session, std::nullopt, laptop, true});
  EXPECT_EQ(viewer.hear<server::InviteStatus>().delivered, 1);
  const auto invited = colleague.hear<server::Invited>();
  EXPECT_EQ(invited.host, front_desk);
  EXPECT_EQ(invited.inviter_connection, back_office);

  colleague.say(client::JoinSession{invited.invitation});
  const Uuid joined = colleague.hear<server::Requested>().session;
  const auto consent = host.hear<server::Consent>();
  // The colleague gets a session of its own with the host. `joining` ties it to the running
  // session and names who invited.
  EXPECT_EQ(consent.joining, (wire::Joining{session, viewer.ticket.identity.profile, back_office, true}));
  accept(colleague, host, joined);
}

TEST_F(ServiceDialogue, is_for_this_computer_only) {
  using boost::asio::ip::make_address_v4;
  for (const std::uint16_t port : {9443, 9444}) {
    boost::asio::io_context context;
    // Who comes from elsewhere has another address than the service.
    boost::asio::ip::tcp::socket stranger(context, {make_address_v4("127.0.0.2"), 0});
    stranger.connect({make_address_v4("127.0.0.1"), port});
    const timeval patience{.tv_sec = 2};
    ::setsockopt(stranger.native_handle(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    char byte = 0;
    // 0 means that the service closed the connection, and ECONNRESET that it was reset. If the
    // service just kept silent, recv would give up after 2 s with another error and the test would
    // fail.
    const ssize_t size = ::recv(stranger.native_handle(), &byte, 1, 0);
    EXPECT_TRUE(size == 0 || errno == ECONNRESET) << port;
  }
}

TEST_F(ServiceDialogue, messages_can_be_spoiled_for_tests) {
  Device host(*this, "Front desk");
  Device viewer(*this, "Back office");
  control("connection_fault", R"({"type":"accepted","alter":["host_identity","public_key",3],"repeat":2})");
  viewer.say(client::Request{front_desk});
  const Uuid session = viewer.hear<server::Requested>().session;
  host.hear<server::Consent>();
  // Said directly and not through accept(), which expects a single Accepted with the true tickets.
  // The viewer gets two altered ones here, the host a correct one.
  host.say(client::Decide{session, true});
  for (int i = 0; i < 2; ++i) EXPECT_NE(viewer.hear<server::Accepted>().host_identity, host.ticket);
  EXPECT_EQ(host.hear<server::Accepted>().host_identity, host.ticket);

  control("connection_fault", R"({"type":"ice","delay":200})");
  // Taken before the request goes out, so the measured time includes the whole delay.
  const Instant begin = SteadyClock::now();
  viewer.say(client::Ice{session});
  viewer.hear<server::Ice>();
  EXPECT_GE(SteadyClock::now() - begin, 190ms);  // the service counts in whole milliseconds
}

}  // namespace
}  // namespace zelto::registration
