/*
 * Lets two complete stacks talk over a virtual network in virtual time and checks what their users
 * would see: states, messages, video packets and the end. A Side feeds arriving datagrams and due
 * deadlines to its stack, then pump sends what the stack has to send and sorts its events into
 * lists for the tests. A Connection joins a viewer, which offers, to a host, which answers, and
 * hands over descriptions and candidates directly. The tests then change the weather, cut the
 * network or silence a side, and run time forward.
 */
#include "rtc/protocol_stack.hpp"

#include <gmock/gmock.h>

#include "rtc/ice/virtual_network_test.hpp"
#include "rtc/sctp/channel.hpp"
#include "rtc/sdp/negotiator.hpp"
#include "support/test_clock.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;
using ice::VirtualNetwork;
using testing::ElementsAre;
using enum PeerConnectionState;

constexpr std::uint32_t video_ssrc = 1000;

MediaEngine media_engine() {
  MediaEngine engine;
  engine.register_default_codecs();
  return engine;
}

/// One end of a connection on the virtual network, with everything above it.
class Side {
public:
  // The call does nothing, because talk tells its stack by on_call itself.
  Side(VirtualNetwork& network, test::TestClock& clock, const char* address)
      : stack({.ice = {.check_interval = 40ms}, .interceptors = {{}, 1s, 1s, 100ms, 512, 1024}, .cname = address},
              certificate, [] {}),
        track(std::make_shared<OutgoingTrack>(video_ssrc, stack.doorbell())),
        network_(network),
        clock_(clock),
        local_(ice::endpoint(address, 5000)) {
    network.attach(local_, [this](const Endpoint& source, BytesView bytes) {
      // The stack opens datagrams in place, so it gets a copy that it can write to.
      Bytes datagram(bytes.begin(), bytes.end());
      stack.on_datagram(now(), source, datagram);
      pump();
    });
    network.add_clockwork([this] { return stack.deadline(); },
                          [this] {
                            stack.on_deadline(now());
                            pump();
                          });
  }
  // The network holds functions that point to this side, so it has to let go of them first.
  ~Side() { network_.detach(local_); }

  Negotiator negotiator() const {
    LocalParameters local;
    local.cname = "test";
    // A test can announce a fingerprint that doesn't belong to the certificate in use.
    local.transport = {stack.credentials().username_fragment,
                       stack.credentials().password,
                       {announced_fingerprint.value_or(certificate.fingerprint())}};
    return {media_engine(), local};
  }

  // Connection::start reads the candidates right after this, so gathering and pump have to be
  // through when it returns.
  void start(const Negotiator& negotiator) {
    stack.start(now(), negotiator.role(), negotiator.agreement().value(), {track});
    stack.gather(now(), local_, {});
    pump();
  }

  DataChannel open(std::string label) {
    const auto channel = std::make_shared<Channel>(ChannelSettings{.label = std::move(label)}, stack.doorbell());
    stack.open(channel);
    return DataChannel(channel);
  }

  /// Sends a message and a packet of video, both with this number, ten times a second.
  void talk(DataChannel channel) {
    // The number is used up even if there is no room for the message or the track isn't live yet.
    // Comparing with sent_count therefore also shows that nothing was held back here.
    const std::string text = std::to_string(sent_count++);
    if (auto room = channel.room(text.size()).try_take()) {
      std::move(*room).send(Bytes(text.begin(), text.end()));
    }
    RtpPacket packet;
    packet.payload_type = 102;
    packet.payload = {0x41, 0x9a};
    if (track->is_live) track->sender.try_send(packet);
    stack.on_call(now());
    pump();
    // Each turn arranges the next one. Once is_talking is false, the turn already arranged comes
    // to nothing and the chain ends.
    network_.after(100ms, [this, channel] {
      if (is_talking) talk(channel);
    });
  }

  void close() {
    stack.close(now());
    pump();
  }

  bool is_connected() const { return stack.state() == connected; }

  // Takes the test clock along, so that it never lags behind the network when the stack is called.
  Instant now() {
    clock_.move_to(network_.now());
    return network_.now();
  }

  // The order of these members matters: the stack is made with the certificate, and the track with
  // the stack's doorbell.
  Certificate certificate = Certificate::generate();
  std::optional<Digest> announced_fingerprint;
  ProtocolStack stack;
  std::shared_ptr<OutgoingTrack> track;
  std::vector<PeerConnectionState> states;
  std::vector<DataChannel> channels;
  std::vector<RemoteTrack> tracks;
  std::vector<std::string> candidates;
  bool is_talking = true;
  bool keeps_hands_still = false;  // sends nothing of DTLS
  int sent_count = 0;

private:
  void pump() {
    while (const auto datagram = stack.take_datagram()) {
      // Only DTLS is held back. ICE goes on answering, so the path stands while the handshake gets
      // nowhere.
      if (keeps_hands_still && is_dtls(datagram->bytes)) continue;
      network_.send(local_, datagram->destination, Bytes(datagram->bytes.begin(), datagram->bytes.end()));
    }
    while (auto event = stack.take_event()) {
      if (const auto* state = std::get_if<PeerConnectionState>(&*event)) states.push_back(*state);
      if (auto* arrived = std::get_if<ChannelArrived>(&*event)) channels.push_back(std::move(arrived->channel));
      if (auto* arrived = std::get_if<RemoteTrack>(&*event)) tracks.push_back(std::move(*arrived));
      if (auto* found = std::get_if<ice::Agent::CandidateFound>(&*event)) {
        candidates.push_back(to_line(found->candidate));
      }
    }
  }

  VirtualNetwork& network_;
  test::TestClock& clock_;
  Endpoint local_;
};

/// A viewer and the host whose screen it wants to see.
struct Connection {
  /// Offer, answer and candidates take no time here.
  void start() {
    Negotiator one = viewer.negotiator();
    Negotiator other = host.negotiator();
    one.add({});
    one.add_data_channels();
    other.add({.direction = Direction::sendrecv, .sent = SentTrack{video_ssrc, "screen", "video"}});
    ASSERT_TRUE(one.set_local(one.create_offer().value()));
    ASSERT_TRUE(other.set_remote(*one.local()));
    ASSERT_TRUE(other.set_local(other.create_answer().value()));
    ASSERT_TRUE(one.set_remote(*other.local()));
    // Both sides start before any candidate is handed over, as only starting makes a side gather
    // its own.
    viewer.start(one);
    host.start(other);
    for (const std::string& line : viewer.candidates) host.stack.add_remote_candidate(host.now(), line);
    for (const std::string& line : host.candidates) viewer.stack.add_remote_candidate(viewer.now(), line);
  }

  void connect() {
    start();
    ASSERT_TRUE(network.run_until([&] { return viewer.is_connected() && host.is_connected(); }, 20s));
  }

  // Clock and network stand before the sides, which refer to them and detach from the network when
  // they go.
  test::TestClock clock;
  VirtualNetwork network;
  Side viewer{network, clock, "10.0.0.1"};
  Side host{network, clock, "10.0.0.2"};
};

/// What has come through a channel since the last call, one word for each event.
std::vector<std::string> read(DataChannel& channel) {
  std::vector<std::string> seen;
  while (auto event = channel.try_take()) {
    // The result has two layers: an empty outer one means that nothing waits now, an empty inner
    // one that the stream has ended.
    if (!*event) break;
    if (const auto* message = std::get_if<ChannelMessage>(&**event)) seen.emplace_back(as_text(message->bytes));
    if (const auto* end = std::get_if<ChannelClosed>(&**event)) seen.emplace_back(end->failed ? "failed" : "closed");
  }
  return seen;
}

// The texts that talk sends in its first turns: numbers(3) is "0", "1", "2".
std::vector<std::string> numbers(int count) {
  std::vector<std::string> all;
  for (int i = 0; i < count; ++i) all.push_back(std::to_string(i));
  return all;
}

/// The numbers of the packets that arrived, in any order.
std::set<std::uint16_t> read(RemoteTrack& track) {
  std::set<std::uint16_t> seen;
  while (auto packet = track.packets.try_take()) {
    if (!*packet) break;
    // A sequence number that comes twice fails the test, so repeated datagrams must not reach the
    // reader as two packets.
    EXPECT_TRUE(seen.insert((*packet)->sequence).second);
  }
  return seen;
}

TEST(ProtocolStack, bears_bad_weather) {
  Connection connection;
  auto& [clock, network, viewer, host] = connection;
  // A jitter of 150 ms is longer than the 100 ms between two turns of talk, so later packets can
  // overtake earlier ones.
  network.weather = {.delay = 20ms, .jitter = 150ms, .loss = 0.1, .repetition = 0.1};
  connection.connect();
  const DataChannel channel = host.open("news");
  host.talk(channel);
  network.run_for(30s);
  host.is_talking = false;
  // Time for whatever was lost at the very end to be sent again.
  network.run_for(3s);
  ASSERT_EQ(viewer.channels.size(), 1U);
  // The channel has to deliver everything in order. For video only the number of different packets
  // counts.
  EXPECT_EQ(read(viewer.channels[0]), numbers(host.sent_count));
  EXPECT_EQ(read(viewer.tracks.at(0)).size(), static_cast<std::size_t>(host.sent_count));
  EXPECT_THAT(viewer.states, ElementsAre(connecting, connected));
}

TEST(ProtocolStack, survives_cuts_as_its_limits_say) {
  struct Case {
    const char* name;
    Duration cut;
    std::vector<PeerConnectionState> states;
  };
  // The limit for disconnected lies between 4 and 8 s of silence, the one for failed between 8 and
  // 40 s. Only a connection that hasn't failed comes back when the cut ends.
  const Case cases[] = {
      {"short", 4s, {connecting, connected}},
      {"noticed", 8s, {connecting, connected, disconnected, connected}},
      {"for good", 40s, {connecting, connected, disconnected, failed}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    Connection connection;
    auto& [clock, network, viewer, host] = connection;
    connection.connect();
    host.talk(host.open("news"));
    network.run_for(1s);
    network.is_cut = true;
    network.run_for(c.cut);
    network.is_cut = false;
    network.run_for(4s);
    EXPECT_EQ(viewer.states, c.states);
    EXPECT_EQ(host.states, c.states);

    const std::vector<std::string> seen = read(viewer.channels.at(0));
    if (c.states.back() == failed) {
      EXPECT_EQ(seen.back(), "failed");
      // In the second before the cut talk had its turns at 0, 100 and so on up to 900 ms, which
      // makes ten packets.
      EXPECT_EQ(read(viewer.tracks.at(0)).size(), 10U);
      EXPECT_TRUE(viewer.tracks[0].packets.try_take()) << "the track has ended";
      EXPECT_TRUE(viewer.stack.is_over());
    } else {
      // Messages sent into the cut are sent again afterwards, so no number may be missing.
      EXPECT_EQ(seen, numbers(host.sent_count));
    }
  }
}

TEST(ProtocolStack, tells_a_goodbye_from_a_lost_path) {
  Connection connection;
  auto& [clock, network, viewer, host] = connection;
  connection.connect();
  DataChannel channel = host.open("news");
  network.run_for(100ms);
  viewer.close();
  // Over at once, without running the network: pump takes datagrams until none is left, and at
  // that point the stack leaves the path.
  EXPECT_TRUE(viewer.stack.is_over());
  // 100 ms is far less than a lost path takes to be noticed, so the host can know of the end only
  // from the goodbye.
  EXPECT_TRUE(network.run_until([&] { return host.stack.is_over(); }, 100ms));
  EXPECT_THAT(host.states, ElementsAre(connecting, connected, closed));
  EXPECT_THAT(read(channel), ElementsAre("closed"));
  DataChannel too_late = host.open("too late");
  // A channel opened after the end fails right away instead of waiting for a connection.
  EXPECT_THAT(read(too_late), ElementsAre("failed"));
}

TEST(ProtocolStack, trusts_only_the_announced_certificate) {
  Connection connection;
  auto& [clock, network, viewer, host] = connection;
  // The host still shakes hands with its own certificate, so what the viewer was told and what it
  // sees differ.
  host.announced_fingerprint = Certificate::generate().fingerprint();
  connection.start();
  EXPECT_TRUE(network.run_until([&] { return viewer.stack.is_over(); }, 10s));
  EXPECT_THAT(viewer.states, ElementsAre(connecting, failed));
  EXPECT_FALSE(host.is_connected());
}

TEST(ProtocolStack, gives_up_on_a_peer_that_shakes_no_hands) {
  for (const bool is_viewer_silent : {true, false}) {
    Connection connection;
    auto& [clock, network, viewer, host] = connection;
    (is_viewer_silent ? viewer : host).keeps_hands_still = true;
    connection.start();
    // The patience for a handshake is 30 s: after 20 s both still wait, after 35 s both have given
    // up, whichever of them is silent.
    network.run_for(20s);
    EXPECT_THAT(viewer.states, ElementsAre(connecting));
    network.run_for(15s);
    EXPECT_THAT(viewer.states, ElementsAre(connecting, failed));
    EXPECT_THAT(host.states, ElementsAre(connecting, failed));
  }
}

}  // namespace
}  // namespace zelto::rtc
