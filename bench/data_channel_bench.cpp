// Data channels between two processes over loopback: throughput with its cost, how long a small message travels on an
// idle line and beside a running transfer, and how soon a new connection carries its first one.

#include <fmt/format.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>
#include <cstdlib>
#include <ctime>

#include "async/notifier.hpp"
#include "async/queue.hpp"
#include "async/runtime.hpp"
#include "rtc/datagram_sender.hpp"
#include "rtc/dtls/transport.hpp"
#include "rtc/sctp/association.hpp"

namespace {

using namespace std::chrono_literals;
using namespace zelto;
using namespace zelto::rtc;

/// One end of a connection without ICE: a socket with its reactor.
class Line {
public:
  // The callback wakes drive() from its wait, so that the association's packets need not wait for
  // a datagram or a deadline. The notifier is declared before the association and therefore
  // outlives it.
  Line(const Certificate& own, const Digest& peer, DtlsRole role)
      : role_(role), dtls_(own, role, peer), association_([this] { called_.notify(); }) {
    auto ends = async::make_queue<DataChannel>(16);
    arrivals_ = std::move(ends.sender);
    arrivals = std::move(ends.receiver);
  }

  /// Drives the line on a thread of its own, from `local` to `peer`, until it is dropped.
  void run(const Endpoint& local, const Endpoint& peer) {
    peer_ = peer;
    auto bound = bind_udp_socket(*runtime_, local);
    if (std::holds_alternative<SocketError>(bound)) std::abort();
    socket_ = std::move(std::get<0>(bound));
    // The task works on this object, so the line must stay where it is until the destructor has
    // waited for the task.
    task_ = async::spawn(runtime_->executor(), drive());
  }

  ~Line() {
    // The flag is set before the notice, so that the woken loop finds it. Waiting then keeps the
    // members alive while drive() says goodbye to the peer. A line that never ran has no task to
    // wait for.
    is_over_ = true;
    called_.notify();
    if (task_) task_.wait();
  }

  /// Only before the line runs.
  DataChannel open(std::string label) { return association_.create_channel({.label = std::move(label)}); }

  async::QueueReceiver<DataChannel> arrivals;

private:
  async::Awaitable<> drive() {
    DatagramSender sender(*socket_);
    Bytes storage(TransportUdpSocket::receive_storage);
    Arrivals received(*socket_, storage);
    dtls_.start(SteadyClock::now());
    while (!is_over_) {
      // Whatever is pending goes out before the wait; otherwise it would lie there until the next
      // event.
      co_await pump(sender);
      // A missing deadline counts as the farthest instant, so it never wins over a real one.
      const Instant next =
          std::min(dtls_.deadline().value_or(Instant::max()), association_.deadline().value_or(Instant::max()));
      auto event = co_await async::race(received, called_, async::at(next));
      const Instant now = SteadyClock::now();
      if (auto* arrival = std::get_if<0>(&event)) {
        if (auto* datagrams = std::get_if<Received>(arrival)) take_in(now, *datagrams);
      } else {
        // Reached after a notice as well as at a deadline, so these calls may come early; both get
        // the present time to judge by.
        dtls_.on_deadline(now);
        association_.on_deadline(now);
      }
    }
    // Closes from the top down. The association's last packets travel inside DTLS, so they are
    // pumped out before DTLS closes, and its own farewell needs the socket, which goes last.
    association_.close(SteadyClock::now());
    co_await pump(sender);
    dtls_.close();
    co_await pump(sender);
    socket_.reset();
  }

  void take_in(Instant now, Received& datagrams) {
    // One arrival may hold several datagrams. The data that each one yields is passed to the
    // association before the next is taken.
    while (!datagrams.contents.empty()) {
      dtls_.on_datagram(now, datagrams.take());
      while (const auto packet = dtls_.take_data()) association_.on_packet(now, *packet);
    }
  }

  // Moves everything outwards. The association starts once DTLS is connected, its packets become
  // DTLS datagrams, and these go to the socket. Channels opened by the peer are handed on at the
  // end.
  async::Awaitable<> pump(DatagramSender& sender) {
    while (const auto event = dtls_.take_event()) {
      if (std::holds_alternative<DtlsConnected>(*event)) association_.start(SteadyClock::now(), role_);
    }
    // Takes at most one packet in each round and sends its datagrams before the next, so they
    // don't pile up. The loop ends when a round leaves no datagram behind. A datagram that the
    // sender refuses is offered again after a wait.
    do {
      while (const auto datagram = dtls_.take_datagram()) {
        while (!sender.send(peer_, *datagram)) co_await async::take(sender);
      }
      if (const auto packet = association_.take_packet()) dtls_.send(*packet);
    } while (dtls_.has_datagrams());
    if (!sender.flush()) co_await async::take(sender);
    while (auto event = association_.take_event()) {
      // Does not wait for room in the queue, because this same task has to keep serving the
      // network.
      if (const auto* arrival = std::get_if<ChannelArrived>(&*event)) arrivals_.try_send(arrival->channel);
    }
  }

  std::shared_ptr<TransportRuntime> runtime_ = default_transport_runtime();
  std::unique_ptr<TransportUdpSocket> socket_;
  Endpoint peer_;
  DtlsRole role_;
  async::Notifier called_;
  DtlsTransport dtls_;
  SctpAssociation association_;
  async::QueueSender<DataChannel> arrivals_;
  std::atomic<bool> is_over_ = false;
  async::Task<> task_;
};

/// Two addresses that were free a moment ago.
std::pair<Endpoint, Endpoint> free_addresses() {
  boost::asio::io_context context;
  // Port 0 lets the system choose. Both sockets are open at the same time, so the two ports
  // differ, and both close on return, so that the lines can bind them.
  const Endpoint any(boost::asio::ip::address_v4::loopback(), 0);
  const boost::asio::ip::udp::socket one(context, any);
  const boost::asio::ip::udp::socket other(context, any);
  return {one.local_endpoint(), other.local_endpoint()};
}

// Passes over events of other kinds, and returns nothing once the channel has no more events.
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

async::Awaitable<> serve(Line& line) {
  std::vector<async::Task<>> tasks;
  while (auto channel = co_await line.arrivals.receive()) {
    // Each channel has its own task, so an echo on one need not wait for the bulk data on another.
    tasks.push_back(async::spawn(co_await boost::asio::this_coro::executor, answer_texts(*channel)));
  }
}

// Takes the next message for the answer without looking at it, so no other reply may be under way
// on this channel.
async::Awaitable<Duration> round_trip(DataChannel& channel) {
  const Instant start = SteadyClock::now();
  co_await channel.send(Bytes(16, 'k'), true);
  co_await next_message(channel);
  co_return SteadyClock::now() - start;
}

async::Awaitable<> transfer(DataChannel channel, std::size_t size, std::size_t total) {
  const Bytes message(size, 'f');
  // Sends whole messages, so the last may go beyond the total: 1,000,000,000 bytes in messages of
  // 3053 take 327,547 of them, 991 bytes too many.
  for (std::size_t sent = 0; sent < total; sent += size) co_await channel.send(message);
  // The echo of a text sent behind the data shows that the other side has got through it. Without
  // it the clock would stop while data was still on its way.
  co_await round_trip(channel);
}

async::Awaitable<std::vector<double>> round_trips(DataChannel channel, int count, Duration pause) {
  std::vector<double> times;
  for (int i = 0; i < count; ++i) {
    if (pause > 0ns) co_await async::sleep_for(pause);
    times.push_back(std::chrono::duration<double, std::micro>(co_await round_trip(channel)).count());
  }
  std::ranges::sort(times);
  co_return times;
}

// Gives 0 if the process has no clock to read, for the time is zeroed first.
double cpu_seconds(pid_t process) {
  clockid_t clock;
  timespec time = {};
  if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

void print(std::string_view what, const std::vector<double>& microseconds) {
  // Needs at least one value, in ascending order. Of 500 values it takes index 250 for the median
  // and 495 for 99%; of 50 values 99% is index 49, the longest itself.
  fmt::print("{}: median {:.0f} µs, 99% {:.0f} µs, longest {:.0f} µs\n", what, microseconds[microseconds.size() / 2],
             microseconds[microseconds.size() * 99 / 100], microseconds.back());
}

void measure_start(const async::Runtime& runtime) {
  std::vector<double> times;
  for (int i = 0; i < 50; ++i) {
    // The clock starts before the certificates are made, so their cost is part of the result.
    const Instant start = SteadyClock::now();
    const auto [here, there] = free_addresses();
    const Certificate one = Certificate::generate();
    const Certificate other = Certificate::generate();
    Line client(one, other.fingerprint(), DtlsRole::active);
    Line server(other, one.fingerprint(), DtlsRole::passive);
    DataChannel channel = client.open("first");
    // run() binds the socket before it returns, so the server can already receive when the client
    // sends its first datagram.
    server.run(there, here);
    client.run(here, there);
    // The channel and the line are parameters, not captures: a coroutine keeps its parameters, but
    // the captures would vanish with the lambda at the end of this statement.
    auto task = runtime.spawn([](DataChannel sender, Line& receiver) -> async::Awaitable<> {
      co_await sender.send(Bytes(1));
      auto arrived = co_await receiver.arrivals.receive();
      co_await next_message(*arrived);
    }(channel, server));
    task.wait();
    times.push_back(std::chrono::duration<double, std::micro>(SteadyClock::now() - start).count());
  }
  std::ranges::sort(times);
  print("from nothing to the first message", times);
}

}  // namespace

int main(int count, char** arguments) {
  const std::size_t megabytes = count > 1 ? std::strtoul(arguments[1], nullptr, 10) : 1000;
  const auto [here, there] = free_addresses();
  const Certificate one = Certificate::generate();
  const Certificate other = Certificate::generate();
  // The addresses and certificates exist before the fork, so both processes know them without an
  // exchange. Lines and runtimes come after it, because a child inherits only the thread that
  // called fork().
  const pid_t peer = fork();
  if (peer == 0) {
    Line line(other, one.fingerprint(), DtlsRole::passive);
    const async::Runtime runtime({.name = "caller"});
    line.run(there, here);
    runtime.spawn(serve(line)).wait();
    return 0;
  }

  Line line(one, other.fingerprint(), DtlsRole::active);
  const async::Runtime runtime({.name = "caller"});
  DataChannel files = line.open("files");
  DataChannel keys = line.open("control");
  line.run(here, there);
  // Waits for the connection and warms it up; the times are dropped.
  runtime.spawn(round_trips(keys, 100, 0ns)).wait();

  for (const std::size_t size : {8192UL, 16'384UL, 3053UL}) {
    const double cpu_before = cpu_seconds(getpid()) + cpu_seconds(peer);
    const Instant start = SteadyClock::now();
    runtime.spawn(transfer(files, size, megabytes * 1'000'000)).wait();
    const double seconds = std::chrono::duration<double>(SteadyClock::now() - start).count();
    const double cpu = cpu_seconds(getpid()) + cpu_seconds(peer) - cpu_before;
    // A megabyte is 1,000,000 bytes here, so 5 CPU seconds for 1000 MB are printed as 5.0 for each
    // GB.
    fmt::print("messages of {} bytes: {:.0f} MB/s, {:.1f} CPU seconds for each GB (both sides)\n", size,
               static_cast<double>(megabytes) / seconds, cpu * 1000 / static_cast<double>(megabytes));
  }
  print("round trip, one after another", runtime.spawn(round_trips(keys, 5000, 0ns)).wait().value());
  print("round trip on an idle line", runtime.spawn(round_trips(keys, 500, 2ms)).wait().value());
  // Runs beside the round trips below, whose pauses alone take a second. A transfer too small to
  // last that long would leave some of them on an idle line.
  auto busy = runtime.spawn(transfer(files, 16'384, megabytes * 1'000'000));
  print("round trip beside a transfer", runtime.spawn(round_trips(keys, 500, 2ms)).wait().value());
  busy.wait();
  measure_start(runtime);

  // The child keeps waiting for further channels, so a signal has to end it, and waitpid() then
  // collects it.
  kill(peer, SIGTERM);
  waitpid(peer, nullptr, 0);
  return 0;
}
