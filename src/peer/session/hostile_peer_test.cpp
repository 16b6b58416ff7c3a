#include "peer/control/control_link.hpp"
#include "peer/session/played_session_test.hpp"
#include "peer/transport/description_text.hpp"
#include "peer/transport/ready_transport.hpp"
#include "wire/host_permission_grant.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using wire::Role;
using wire::Signal;
namespace signal = wire::signal;

constexpr const char* address =
    R"({"candidate":"candidate:1 1 udp 2130706431 127.0.0.1 9 typ host","sdpMid":"0","sdpMLineIndex":0})";

TEST(HostilePeer, ends_the_connection_by_signals_that_make_no_sense) {
  struct Case {
    const char* name;
    bool at_host;
    std::vector<Signal> signals;
    const char* reason;
  };
  const wire::Hello from_viewer{.role = Role::controller}, from_host{.role = Role::host};
  const Case cases[] = {
      {"two hellos", true, {from_viewer, from_viewer}, "Unexpected peer identity message"},
      {"a hello of the own role", true, {from_host}, "Unexpected peer identity message"},
      {"a hello of the own role", false, {from_viewer}, "Unexpected peer identity message"},
      {"an answer to the host", true, {signal::Answer{"v=0"}}, "Unexpected peer negotiation transition"},
      {"an offer to the viewer", false, {signal::Offer{"v=0"}}, "Unexpected peer negotiation transition"},
      {"two offers", true, {signal::Offer{"v=0"}, signal::Offer{"v=0"}}, "Unexpected peer negotiation transition"},
      {"an offer of nothing", true, {from_viewer, signal::Offer{""}}, "Invalid remote offer"},
      {"an answer of nothing", false, {from_host, signal::Answer{"x"}}, "Invalid remote answer"},
      {"no address", true, {signal::IceCandidate{R"({"sdpMid":"0"})"}}, "Invalid ICE candidate"},
      {"no JSON", false, {signal::IceCandidate{"candidate"}}, "Invalid ICE candidate"},
      {"a broken address",
       false,
       {signal::IceCandidate{R"({"candidate":"candidate:1"})"}},
       "Remote ICE candidate was rejected"},
      {"silence", true, {from_viewer, signal::IceCandidate{address}}, "Peer signaling closed"},
  };
  for (const auto& [name, at_host, signals, reason] : cases) {
    PlayedSession session;
    auto engine = session.connect_alone(at_host ? session.host : session.viewer);
    for (const Signal& signal : signals) engine.to_engine.try_send(signal);
    engine.to_engine = {};
    const auto end = session.run(engine.end.receive());
    EXPECT_EQ(end->ending.sentence, reason) << name;
    EXPECT_EQ(end->ending.cause, session::Ending::Cause::given_up) << name << ": the peer can be told at once";
    EXPECT_FALSE(session.run(engine.from_engine.receive()) && at_host) << "nobody gets to know the host";
  }
}

TEST(HostilePeer, gets_no_answer_that_would_end_the_line_to_the_service) {
  std::string fingerprint = "00", names, sections;
  for (int i = 1; i < 32; ++i) fingerprint += ":00";
  for (int i = 0; i < 150; ++i) {
    const std::string name = std::string(50, '\\') + std::to_string(i);
    names += " " + name;
    sections += "m=application 9 UDP/DTLS/SCTP webrtc-datachannel\r\na=mid:" + name + "\r\n";
  }
  const std::string offer = "v=0\r\na=group:BUNDLE" + names +
                            "\r\na=ice-ufrag:user\r\na=ice-pwd:0123456789012345678901\r\n" +
                            "a=setup:actpass\r\na=fingerprint:sha-256 " + fingerprint + "\r\n" + sections;
  PlayedSession session;
  auto engine = session.connect_alone(session.host);
  engine.to_engine.try_send(wire::Hello{.role = Role::controller});
  engine.to_engine.try_send(signal::Offer{offer});
  EXPECT_EQ(session.reason_of_end(engine), "The connection description is too long");
}

/// A peer that follows the rules up to where a test wants it otherwise.
struct PlayedPeer {
  PlayedEngine& engine;  // the one whose peer is played
  PlayedSession::Alone& alone;
  SigningKey key;
  std::optional<SigningKey> forger = {};  // who signs the hello instead
  rtc::ChannelSettings control_channel{.label = std::string(control_channel_label)};
  std::optional<wire::Fingerprint> fingerprint = {};  // another one than that of the connection

  PeerTransport transport = PeerTransport();
  std::optional<ControlLink> control = std::nullopt;

  Role role() const { return engine.session->facts.is_host ? Role::controller : Role::host; }

  async::Awaitable<Signal> next_signal() const {
    while (true) {
      Signal next = (co_await alone.from_engine.receive()).value();
      if (!std::holds_alternative<signal::IceCandidate>(next)) co_return next;
    }
  }

  wire::LocalHello introduce(const std::string& description) const {
    const bool is_viewer = role() == Role::controller;
    const wire::HelloContext context{is_viewer ? key.public_key() : engine.key(),
                                     is_viewer ? engine.key() : key.public_key(), Digest{7}};
    auto own = create_local_hello(context, role(), key, fingerprint.value_or(sdp_dtls_fingerprint_sha256(description)));
    if (forger) own.hello.signature = forger->sign(build_control_signature_message(context, own.hello));
    alone.to_engine.try_send(own.hello);
    alone.to_engine.try_send(is_viewer ? Signal(signal::Offer{description}) : Signal(signal::Answer{description}));
    return own;
  }

  /// Up to the open control channel, if the engine lets it come so far.
  async::Awaitable<> connect() {
    transport = co_await create_session_transport({}, false);
    rtc::PeerConnection& connection = *transport.peer_connection;
    std::optional<rtc::DataChannel> channel;
    wire::Hello hello;
    std::optional<wire::LocalHello> own;
    if (role() == Role::controller) {
      connection.add_receiver(rtc::MediaKind::video);
      channel = connection.create_data_channel(control_channel);
      own = introduce(co_await wait_for_local_candidates(transport, connection.create_offer().value()));
      hello = std::get<wire::Hello>(co_await next_signal());
      const auto answer = std::get<signal::Answer>(co_await next_signal());
      EXPECT_TRUE(connection.set_remote_description(rtc::read_description(answer.description).value()));
    } else {
      hello = std::get<wire::Hello>(co_await next_signal());
      const auto offer = std::get<signal::Offer>(co_await next_signal());
      EXPECT_TRUE(connection.set_remote_description(rtc::read_description(offer.description).value()));
      own = introduce(co_await wait_for_local_candidates(transport, connection.create_answer().value()));
    }
    auto states = connection.state().values();
    while (co_await async::take(states) != rtc::PeerConnectionState::connected) continue;
    wire::SessionRecordKeys keys =
        derive_record_channel_keys(std::move(*own), hello, remote_certificate_sha256(connection));
    if (!channel) channel = (co_await transport.incoming_channels.receive()).value();
    control.emplace(std::move(*channel), std::move(keys.control));
    if (role() == Role::controller) co_await control->receive();  // the permissions
  }
};

using Step = std::function<async::Awaitable<>(PlayedPeer&)>;

async::Awaitable<> take_steps(PlayedPeer& peer, Step step) {
  co_await peer.connect();
  if (step) co_await step(peer);
}

/// Until the engine has had enough, which may be before the last step.
async::Awaitable<> play(PlayedPeer& peer, Step step) {
  auto steps = async::spawn(co_await boost::asio::this_coro::executor, take_steps(peer, std::move(step)));
  co_await async::take(peer.alone.flags.done);
  steps.abort();
  co_await steps.join();
}

TEST(HostilePeer, ends_the_connection_by_false_proofs_and_records) {
  using Change = std::function<void(PlayedPeer&)>;
  const auto send = [](std::string_view record) -> Step {
    return [record](PlayedPeer& peer) -> async::Awaitable<> { co_await peer.control->send(as_bytes(record)); };
  };
  struct Case {
    const char* name;
    bool at_host;
    Change change;
    Step step;
    const char* reason;
  };
  const Change none = [](PlayedPeer&) {};
  constexpr const char* not_proved = "Remote identity or certificate verification failed";
  const Case cases[] = {
      {"another device", true, [](PlayedPeer& peer) { peer.forger = SigningKey::generate(); }, {}, not_proved},
      {"another device", false, [](PlayedPeer& peer) { peer.forger = SigningKey::generate(); }, {}, not_proved},
      {"another certificate", true, [](PlayedPeer& peer) { peer.fingerprint = wire::Fingerprint{1}; }, {}, not_proved},
      {"a lossy control channel",
       true,
       [](PlayedPeer& peer) { peer.control_channel.max_retransmits = 1; },
       {},
       "The peer did not provide the expected ordered reliable control channel"},
      {"input without a grant", true, none, send("\1\2\3"), "Remote input is not authorized"},
      {"an action without a grant", true, none, send("zelto-action-v1:pointer"), "Invalid host action"},
      {"the clipboard without a grant", true, none, send("ZCB1"), "Remote clipboard access is not authorized"},
      {"a new offer", true, none,
       [](PlayedPeer& peer) -> async::Awaitable<> {
         peer.alone.to_engine.try_send(signal::Offer{"v=0"});
         co_return;
       },
       "Unexpected renegotiation"},
      {"odd permissions", false, none, send("zelto-permissions-v4\1\1\1\2"), "Invalid host permission grant"},
      {"an unknown record", false, none,
       [](PlayedPeer& peer) -> async::Awaitable<> {
         co_await peer.control->send(wire::build_host_permission_record({}, true));
         co_await peer.control->send(as_bytes("a b"));
       },
       "dir=host->viewer control record rejected: unknown type (prefix=a.b, len=3)"},
  };
  for (const auto& [name, at_host, change, step, reason] : cases) {
    PlayedSession session;
    PlayedEngine& engine = at_host ? session.host : session.viewer;
    auto alone = session.connect_alone(engine);
    PlayedPeer peer{engine, alone,
                    account::current_device_identity(*(at_host ? session.viewer : session.host).identity)};
    change(peer);
    session.run(play(peer, step));
    EXPECT_EQ(session.reason_of_end(alone), reason) << name;
  }
}

}  // namespace
}  // namespace zelto::peer
