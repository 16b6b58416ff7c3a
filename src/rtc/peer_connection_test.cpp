/*
 * Sets pairs of real connections against each other on the loopback address, with the test bodies
 * as coroutines on a runtime of their own. A `Side` joins a connection to an `Events` handler,
 * which turns callbacks into queues and a cell that a test can await. `connect` carries
 * descriptions and candidates across by hand and returns once both sides are connected. On this
 * rest the tests for messages, also through a relay or a socket that often refuses, for video, for
 * sudden drops and for processor time at rest.
 */
#include "rtc/peer_connection.hpp"

#include <gmock/gmock.h>

#include <boost/asio/steady_timer.hpp>
#include <ctime>
#include <thread>

#include "async/runtime.hpp"
#include "async/within.hpp"
#include "rtc/rtp/header_extensions.hpp"
#include "rtc/turn_server_process_test.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;

MediaEngine media_engine() {
  MediaEngine engine;
  engine.register_default_codecs();
  engine.register_header_extension(MediaKind::video, header_extension::mid);
  return engine;
}

/// Keeps what a connection tells.
struct Events : PeerConnectionHandler {
  Events() {
    ++living;
    std::tie(candidates, candidate_queue) = ends<ice::CandidateRecord>();
    std::tie(channels, channel_queue) = ends<DataChannel>();
    std::tie(tracks, track_queue) = ends<RemoteTrack>();
  }

  ~Events() override { --living; }

  // `make_queue` gives the sender first; the pair is turned round to match the order in which the
  // constructor ties its members.
  template <class T>
  static std::pair<async::QueueReceiver<T>, async::QueueSender<T>> ends() {
    auto [sender, receiver] = async::make_queue<T>(128);
    return {std::move(receiver), std::move(sender)};
  }

  // A handler must not wait, so these callbacks use `try_send` and ignore its result.
  void on_candidate(ice::CandidateRecord candidate) override { candidate_queue.try_send(std::move(candidate)); }
  void on_gathering_state(GatheringState state) override { gathering.set(state); }
  void on_data_channel(DataChannel channel) override { channel_queue.try_send(std::move(channel)); }
  void on_track(RemoteTrack track) override { track_queue.try_send(std::move(track)); }

  // Counts the handlers that exist. The test that drops connections expects 0 at its end, which
  // shows that each one was released; it is atomic because that can happen on several threads.
  inline static std::atomic<int> living = 0;

  async::Cell<GatheringState> gathering{GatheringState::fresh};
  async::QueueReceiver<ice::CandidateRecord> candidates;
  async::QueueReceiver<DataChannel> channels;
  async::QueueReceiver<RemoteTrack> tracks;

private:
  async::QueueSender<ice::CandidateRecord> candidate_queue;
  async::QueueSender<DataChannel> channel_queue;
  async::QueueSender<RemoteTrack> track_queue;
};

struct Side {
  explicit Side(PeerConnectionOptions options = {}) : connection(complete(std::move(options), events)) {}

  // Replaces the media engine, handler and address of the given options; ICE servers, policy and
  // runtime stay as the test chose them.
  static PeerConnectionOptions complete(PeerConnectionOptions options, std::shared_ptr<Events> events) {
    options.media_engine = media_engine();
    options.handler = std::move(events);
    options.bind_address = "127.0.0.1:0";
    return options;
  }

  // Has no limit of its own: if the state never comes, only the limit in `run` ends the wait.
  async::Awaitable<> until(PeerConnectionState wanted) const {
    auto states = connection.state().values();
    while (co_await async::take(states) != wanted) continue;
  }

  // Declared before `connection`, whose initialiser reads it. In the other order the constructor
  // would pass on a pointer that does not exist yet.
  std::shared_ptr<Events> events = std::make_shared<Events>();
  PeerConnection connection;
};

/// What arrives at the other side of a description's way.
SessionDescription sent(const SessionDescription& description) {
  // Going through the text shows what the writer loses, and `value` throws if the reader refuses
  // it.
  return read_description(write_description(description)).value();
}

// Each description is set on the side that made it before the other side gets it, and the answer
// is created only after the offer has arrived. Both were made before gathering, so the candidates
// have to follow separately.
async::Awaitable<> connect(Side& offerer, Side& answerer) {
  const auto offer = offerer.connection.create_offer().value();
  EXPECT_TRUE(offerer.connection.set_local_description(offer));
  EXPECT_TRUE(answerer.connection.set_remote_description(sent(offer)));
  const auto answer = answerer.connection.create_answer().value();
  EXPECT_TRUE(answerer.connection.set_local_description(answer));
  EXPECT_TRUE(offerer.connection.set_remote_description(sent(answer)));
  for (const auto [from, to] : {std::pair(&offerer, &answerer), std::pair(&answerer, &offerer)}) {
    auto gathering = from->events->gathering.values();
    while (co_await async::take(gathering) != GatheringState::complete) continue;
    // Read again after gathering is complete, since only now does the description hold every
    // candidate.
    const auto description = from->connection.local_description();
    for (const std::string& candidate : description->sections.front().transport.candidates) {
      EXPECT_TRUE(to->connection.add_remote_candidate(candidate));
    }
  }
  co_await offerer.until(PeerConnectionState::connected);
  co_await answerer.until(PeerConnectionState::connected);
}

// Passes over other events. When the channel ends it gives empty bytes, which equal no message
// sent here, as the shortest has one byte.
async::Awaitable<Bytes> next_message(DataChannel& channel) {
  while (auto event = co_await channel.next_event()) {
    if (auto* message = std::get_if<ChannelMessage>(&*event)) co_return std::move(message->bytes);
  }
  co_return Bytes();
}

// Blocks the test's thread until the coroutine has ended or the limit has passed, and fails in the
// second case.
void run(async::Awaitable<> test, Duration limit = 20s) {
  const async::Runtime runtime({.name = "test"});
  EXPECT_TRUE(runtime.spawn(async::within(limit, std::move(test))).wait().value()) << "took too long";
}

async::Awaitable<> exchange_messages(PeerConnectionOptions options) {
  Side viewer(options);
  Side host(options);
  // Created before `connect` makes the offer, which would otherwise leave no room for channels.
  DataChannel channel = viewer.connection.create_data_channel({.label = "control"});
  co_await connect(viewer, host);
  // Must be relayed exactly when the policy demands it, so a direct path under the relay policy
  // fails as well.
  EXPECT_EQ(viewer.connection.selected_pair()->is_relayed, options.ice.policy == ice::TransportPolicy::relay);
  auto arrived = co_await host.events->channels.receive();
  EXPECT_EQ(arrived->settings().label, "control");
  // The largest size exceeds the 65,507 bytes that one UDP datagram can carry over IPv4, so that
  // message has to travel in pieces.
  for (const std::size_t size : {1, 1000, 65'536}) {
    const Bytes message(size, 7);
    EXPECT_TRUE(co_await channel.send(message));
    EXPECT_EQ(co_await next_message(*arrived), message);
    EXPECT_TRUE(co_await arrived->send(message));
    EXPECT_EQ(co_await next_message(channel), message);
  }
  co_await viewer.connection.close();
  // A second call must return as well, although the socket is gone by now.
  co_await viewer.connection.close();
  // The host has not closed anything itself yet; it learns this from the viewer's goodbye.
  co_await host.until(PeerConnectionState::closed);
  co_await host.connection.close();
}

TEST(PeerConnection, carries_messages_both_ways) {
  run(exchange_messages({}));
}

TEST(PeerConnection, carries_messages_through_a_relay) {
  // Declared before the run, so that the server outlives both connections.
  const TurnServerProcess server;
  PeerConnectionOptions options;
  options.ice_servers = {{{server.url()}, "user", SecretText("secret")}};
  options.ice = {.policy = ice::TransportPolicy::relay, .relayed_wait = 0s};
  run(exchange_messages(std::move(options)));
}

/// A line so narrow that its socket often has no room: it takes one datagram in a tenth of a millisecond.
class NarrowRuntime : public TransportRuntime {
public:
  std::string_view name() const override { return "narrow"; }
  async::Executor executor() const override { return inner_->executor(); }
  std::variant<std::unique_ptr<TransportUdpSocket>, SocketError> wrap_udp_socket(
      boost::asio::ip::udp::socket socket) override {
    return std::make_unique<Socket>(executor(), std::get<0>(inner_->wrap_udp_socket(std::move(socket))));
  }

private:
  class Socket : public TransportUdpSocket {
  public:
    // The pause starts out expired, so the first datagram passes at once.
    Socket(const async::Executor& executor, std::unique_ptr<TransportUdpSocket> inner)
        : inner_(std::move(inner)), pause_(executor, SteadyClock::now()) {}

    Endpoint local_address() const override { return inner_->local_address(); }
    // One segment for each send makes every datagram meet the pause singly, not as part of a
    // batch.
    std::size_t max_transmit_segments() const override { return 1; }
    ReceiveResult try_receive(std::span<std::uint8_t> storage) override { return inner_->try_receive(storage); }
    async::WatchList& arrivals() override { return inner_->arrivals(); }
    async::WatchList& room() override { return *room_; }

    // Lets one datagram through and then refuses for 100 microseconds: after a send at 0, a try at
    // 40 gets `NotNow`, and the timer wakes the waiters at 100.
    SendResult try_send(const Transmit& transmit) override {
      if (SteadyClock::now() < pause_.expiry()) {
        // The handler shares ownership of the list, because Asio still runs it, with an error,
        // after the socket and its timer are destroyed.
        pause_.async_wait([room = room_](const boost::system::error_code&) { room->wake_all(); });
        return NotNow{};
      }
      // Setting a new expiry cancels waits that are still pending. Their handlers ignore the error
      // and wake the waiters early, who then simply try again.
      pause_.expires_after(100us);
      return inner_->try_send(transmit);
    }

  private:
    std::unique_ptr<TransportUdpSocket> inner_;
    std::shared_ptr<async::WatchList> room_ = std::make_shared<async::WatchList>();
    boost::asio::steady_timer pause_;
  };

  const std::shared_ptr<TransportRuntime> inner_ = default_transport_runtime();
};

TEST(PeerConnection, waits_for_a_narrow_line) {
  PeerConnectionOptions options;
  options.runtime = std::make_shared<NarrowRuntime>();
  run(exchange_messages(std::move(options)));
}

async::Awaitable<> show_video() {
  Side viewer;
  Side host;
  viewer.connection.add_receiver(MediaKind::video);
  TrackSender sender = host.connection.add_track({.stream_id = "screen", .track_id = "video"});
  EXPECT_EQ(co_await sender.send({}), std::nullopt) << "there is no connection yet";
  co_await connect(viewer, host);

  auto track = co_await viewer.events->tracks.receive();
  EXPECT_EQ(track->track_id, "video");
  // Read after `connect`, because the codecs of a track are filled in only once both descriptions
  // agree.
  const std::uint8_t payload_type = sender.codecs().front().payload_type;
  for (int i = 0; i < 5000; ++i) {
    RtpPacket packet;
    packet.payload_type = payload_type;
    packet.timestamp = static_cast<std::uint32_t>(i);
    // The fill byte repeats after 256 packets, so packets 0 and 256 look alike; the timestamp
    // tells them apart.
    packet.payload = Bytes(1200, static_cast<std::uint8_t>(i));
    const auto number = co_await sender.send(packet);
    // Each packet is awaited before the next is sent, so a lost one stops the loop until the limit
    // in `run` strikes.
    const auto received = co_await track->packets.receive();
    EXPECT_EQ(received->sequence, number);
    EXPECT_EQ(received->timestamp, packet.timestamp);
    EXPECT_EQ(received->payload, packet.payload);
  }

  // This request travels against the video, from the viewer to the host's sender.
  viewer.connection.request_key_frame(track->mid);
  co_await async::take(sender.key_frame_wanted());

  co_await host.connection.close();
  EXPECT_EQ(co_await track->packets.receive(), std::nullopt);
  EXPECT_EQ(co_await sender.send({}), std::nullopt);
}

TEST(PeerConnection, carries_video) {
  run(show_video());
}

// Never returns by itself, so the test that spawns it decides when it ends.
async::Awaitable<> talk_without_end(PeerConnectionOptions options) {
  Side viewer(options);
  Side host(options);
  viewer.connection.add_receiver(MediaKind::video);
  TrackSender sender = host.connection.add_track({.stream_id = "screen", .track_id = "video"});
  DataChannel channel = viewer.connection.create_data_channel({.label = "control"});
  co_await connect(viewer, host);
  while (true) {
    co_await channel.send(Bytes(10'000));
    RtpPacket packet;
    packet.payload = Bytes(1200);
    co_await sender.send(std::move(packet));
  }
}

TEST(PeerConnection, can_be_dropped_at_any_moment) {
  PeerConnectionOptions with_silent_relay;
  with_silent_relay.ice_servers = {{{"turn:127.0.0.1:9"}, "user", SecretText("secret")}};
  std::optional<async::Runtime> runtime;
  runtime.emplace(async::RuntimeOptions{.name = "test"});
  // Runs 50 delays, from 0 to 19.6 milliseconds, with two sets of options each. The 100 tasks are
  // thus let go at different stages of connecting and sending.
  for (Duration delay{}; delay < 20ms; delay += 400us) {
    for (const PeerConnectionOptions& options : {PeerConnectionOptions(), with_silent_relay}) {
      const auto task = runtime->spawn(talk_without_end(options));
      std::this_thread::sleep_for(delay);
    }
  }
  // Ends the runtime before counting, so that none of its coroutines still holds a `Side`.
  runtime.reset();
  EXPECT_EQ(Events::living, 0);
}

async::Awaitable<> rest() {
  Side viewer;
  Side host;
  const DataChannel channel = viewer.connection.create_data_channel({.label = "control"});
  co_await connect(viewer, host);
  // Lets work left over from connecting fade before the measurement starts.
  co_await async::sleep_for(100ms);
  // Counts the processor time of the whole process, so a busy loop on any thread shows. One
  // spinning thread would use about 0.5 seconds during the sleep, and 0.1 is the limit.
  const std::clock_t before = std::clock();
  co_await async::sleep_for(500ms);
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10);
}

TEST(PeerConnection, rests_while_nothing_happens) {
  run(rest());
}

}  // namespace
}  // namespace zelto::rtc
