// A connection between two processes over loopback: throughput of data channels with its cost, how long a small message
// travels on an idle line and beside a running transfer, and how soon a new connection carries its first one.

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "async/runtime.hpp"
#include "peer_process.hpp"
#include "rtc/peer_connection.hpp"

namespace {

using namespace std::chrono_literals;
using namespace zelto;
using namespace zelto::rtc;

void expect(const PeerConnection::Result<>& result) {
  if (!result) std::abort();
}

async::Awaitable<std::optional<ChannelMessage>> next_message(DataChannel& channel) {
  while (auto event = co_await channel.next_event()) {
    if (auto* message = std::get_if<ChannelMessage>(&*event)) co_return std::move(*message);
  }
  co_return std::nullopt;
}

/// Answers each text at once and swallows everything else.
async::Awaitable<> answer_texts(DataChannel channel) {
  while (auto message = co_await next_message(channel)) {
    if (message->is_text) co_await channel.send(std::move(message->bytes), true);
  }
}

/// One end of a connection.
class End : public PeerConnectionHandler {
public:
  explicit End(const async::Runtime& runtime) : runtime_(runtime) {}

  static PeerConnectionOptions options(std::shared_ptr<End> handler) {
    return {.handler = std::move(handler), .bind_address = "127.0.0.1:0"};
  }

  void on_gathering_state(GatheringState state) override { gathering_.set(state); }
  /// Answers on the thread of the connection, as whoever wants to be quick does.
  void on_data_channel(DataChannel channel) override {
    async::spawn(default_transport_runtime()->executor(), answer_texts(channel)).detach("answers");
  }

  std::string describe(PeerConnection& connection, const PeerConnection::Result<SessionDescription>& created) {
    expect(connection.set_local_description(created.value()));
    runtime_.spawn(gathered()).wait();
    return write_description(connection.local_description().value());
  }

private:
  async::Awaitable<> gathered() {
    auto states = gathering_.values();
    while (co_await async::take(states) != GatheringState::complete) continue;
  }

  const async::Runtime& runtime_;
  async::Cell<GatheringState> gathering_{GatheringState::fresh};
};

/// The other process: answers every offer with a new connection in place of the last.
void serve(const Road& road) {
  const async::Runtime runtime({.name = "caller"});
  const auto transport_runtime = default_transport_runtime();  // its thread lives on between two connections
  std::optional<PeerConnection> connection;
  for (std::string offer = road.receive(); !offer.empty(); offer = road.receive()) {
    const auto end = std::make_shared<End>(runtime);
    connection.emplace(End::options(end));
    expect(connection->set_remote_description(read_description(offer).value()));
    road.send(end->describe(*connection, connection->create_answer()));
  }
}

void connect(const async::Runtime& runtime, const Road& road, PeerConnection& connection, End& end) {
  road.send(end.describe(connection, connection.create_offer()));
  expect(connection.set_remote_description(read_description(road.receive()).value()));
}

async::Awaitable<Duration> round_trip(DataChannel& channel) {
  const Instant start = SteadyClock::now();
  co_await channel.send(Bytes(16, 'k'), true);
  co_await next_message(channel);
  co_return SteadyClock::now() - start;
}

async::Awaitable<> transfer(DataChannel channel, std::size_t size, std::size_t total) {
  const Bytes message(size, 'f');
  for (std::size_t sent = 0; sent < total; sent += size) co_await channel.send(message);
  co_await round_trip(channel);
}

async::Awaitable<std::vector<double>> round_trips(DataChannel channel, int count, Duration pause) {
  std::vector<double> times;
  for (int i = 0; i < count; ++i) {
    if (pause > 0ns) co_await async::sleep_for(pause);
    times.push_back(std::chrono::duration<double, std::micro>(co_await round_trip(channel)).count());
  }
  co_return times;
}

void print(std::string_view what, std::vector<double> microseconds) {
  std::ranges::sort(microseconds);
  fmt::print("{}: median {:.0f} µs, 99% {:.0f} µs, longest {:.0f} µs\n", what, microseconds[microseconds.size() / 2],
             microseconds[microseconds.size() * 99 / 100], microseconds.back());
}

/// From the creation of a connection until its first message was answered.
void measure_start(const async::Runtime& runtime, const Road& road) {
  std::vector<double> times;
  for (int i = 0; i < 100; ++i) {
    const Instant start = SteadyClock::now();
    const auto end = std::make_shared<End>(runtime);
    PeerConnection connection(End::options(end));
    DataChannel channel = connection.create_data_channel({.label = "first"});
    connect(runtime, road, connection, *end);
    runtime.spawn(round_trips(channel, 1, 0ns)).wait();
    times.push_back(std::chrono::duration<double, std::micro>(SteadyClock::now() - start).count());
    runtime.spawn(connection.close()).wait();
  }
  print("from nothing to the first answer", times);
}

}  // namespace

int main(int count, char** arguments) {
  const std::size_t megabytes = count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 1000;
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets) != 0) return 1;
  const pid_t peer = fork();
  if (peer == 0) {
    close(sockets[0]);
    serve(Road(sockets[1]));
    return 0;
  }
  close(sockets[1]);
  const Road road(sockets[0]);

  const async::Runtime runtime({.name = "caller"});
  const auto transport_runtime = default_transport_runtime();
  measure_start(runtime, road);

  const auto end = std::make_shared<End>(runtime);
  PeerConnection connection(End::options(end));
  DataChannel files = connection.create_data_channel({.label = "files"});
  DataChannel keys = connection.create_data_channel({.label = "control"});
  connect(runtime, road, connection, *end);
  runtime.spawn(round_trips(keys, 100, 0ns)).wait();

  for (const std::size_t size : {8192UL, 16'384UL, 3053UL}) {
    const double cpu_before = cpu_seconds(getpid()) + cpu_seconds(peer);
    const Instant start = SteadyClock::now();
    runtime.spawn(transfer(files, size, megabytes * 1'000'000)).wait();
    const double seconds = std::chrono::duration<double>(SteadyClock::now() - start).count();
    const double cpu = cpu_seconds(getpid()) + cpu_seconds(peer) - cpu_before;
    fmt::print("messages of {} bytes: {:.0f} MB/s, {:.1f} CPU seconds for each GB (both sides)\n", size,
               static_cast<double>(megabytes) / seconds, cpu * 1000 / static_cast<double>(megabytes));
  }
  const async::Executor reactor = transport_runtime->executor();
  print("round trip from the connection's thread", async::spawn(reactor, round_trips(keys, 5000, 0ns)).wait().value());
  print("round trip from another thread", runtime.spawn(round_trips(keys, 5000, 0ns)).wait().value());
  print("round trip on an idle line", runtime.spawn(round_trips(keys, 500, 2ms)).wait().value());
  auto busy = runtime.spawn(transfer(files, 16'384, megabytes * 1'000'000));
  print("round trip beside a transfer", runtime.spawn(round_trips(keys, 500, 2ms)).wait().value());
  busy.wait();

  runtime.spawn(connection.close()).wait();
  close(sockets[0]);
  waitpid(peer, nullptr, 0);
  return 0;
}
