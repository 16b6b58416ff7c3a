#include <gtest/gtest.h>

#include "async/notifier.hpp"
#include "async/task.hpp"
#include "async/within.hpp"
#include "rtc/addresses.hpp"
#include "rtc/datagram_sender.hpp"
#include "rtc/ice/agent.hpp"
#include "rtc/transport_runtime.hpp"
#include "rtc/turn_server_process_test.hpp"

namespace zelto::rtc::ice {
namespace {

using namespace std::chrono_literals;

/// An agent on a real socket.
class LiveSide {
public:
  LiveSide(TransportRuntime& runtime, const char* local, const Settings& settings, std::vector<Server> servers)
      : agent(settings, std::move(servers)),
        socket_(std::get<0>(bind_udp_socket(runtime, parse_endpoint(local).value()))),
        sender_(*socket_) {}

  async::Awaitable<> serve() {
    std::vector<std::uint8_t> storage(TransportUdpSocket::receive_storage);
    Arrivals arrivals(*socket_, storage);
    while (true) {
      pump();
      const Instant deadline = agent.deadline().value_or(SteadyClock::now() + 1h);
      auto ready = co_await async::race(arrivals, changed, async::at(deadline));
      const Instant now = SteadyClock::now();
      if (ready.index() == 0) {
        Received received = std::get<Received>(std::get<0>(ready));
        while (!received.contents.empty()) {
          if (agent.on_datagram(now, received.source, received.take())) ++received_count;
        }
      } else {
        agent.on_deadline(now);
      }
    }
  }

  void gather() { agent.gather(SteadyClock::now(), socket_->local_address(), host_addresses()); }

  void start(const Agent& other, Role role) {
    agent.start(SteadyClock::now(), other.local_credentials(), role);
    for (const Candidate& candidate : other.local_candidates()) {
      EXPECT_TRUE(agent.add_remote_candidate(SteadyClock::now(), to_line(candidate)));
    }
    changed.notify();
  }

  void send(BytesView payload) {
    const auto datagram = agent.wrap(payload).value();
    sender_.send(datagram.destination, datagram.bytes);
  }
  void flush() { sender_.flush(); }

  async::Awaitable<> until(std::function<bool()> is_so) {
    while (!is_so()) co_await async::take(progress);
  }

  Agent agent;
  async::Notifier changed;   // from outside
  async::Notifier progress;  // to the outside
  int received_count = 0;

private:
  void pump() {
    while (const auto datagram = agent.take_datagram()) sender_.send(datagram->destination, datagram->bytes);
    sender_.flush();
    while (agent.take_event()) continue;
    progress.notify();
  }

  std::unique_ptr<TransportUdpSocket> socket_;
  DatagramSender sender_;
};

struct Result {
  std::string local;
  bool is_relayed = false;
  int received = 0;
};

async::Awaitable<Result> talk(std::shared_ptr<TransportRuntime> runtime, const char* local, Settings settings,
                              std::vector<Server> servers) {
  LiveSide a(*runtime, local, settings, servers);
  LiveSide b(*runtime, local, settings, servers);
  auto serving_a = async::spawn(runtime->executor(), a.serve());
  auto serving_b = async::spawn(runtime->executor(), b.serve());
  a.gather();
  b.gather();
  a.changed.notify();
  b.changed.notify();
  co_await a.until([&] { return a.agent.is_gathering_complete(); });
  co_await b.until([&] { return b.agent.is_gathering_complete(); });
  b.start(a.agent, Role::controlled);
  a.start(b.agent, Role::controlling);
  co_await a.until([&] { return a.agent.state() == State::connected; });
  co_await b.until([&] { return b.agent.state() == State::connected; });

  const Bytes payload(1200, 0xff);
  constexpr int rounds = 50;
  constexpr int burst = 20;
  for (int round = 1; round <= rounds; ++round) {
    for (int i = 0; i < burst; ++i) a.send(payload);
    a.flush();
    co_await b.until([&] { return b.received_count >= round * burst; });
  }
  const auto pair = a.agent.selected_pair().value();
  const Result result{pair.local.address.address().to_string(), pair.is_relayed, b.received_count};

  for (LiveSide* side : {&a, &b}) {
    side->agent.close(SteadyClock::now());
    side->changed.notify();
    co_await side->until([&] { return side->agent.is_released(); });
  }
  serving_a.abort();
  serving_b.abort();
  co_await serving_a.join();
  co_await serving_b.join();
  co_return result;
}

Result talk_within(Duration limit, const char* local, const Settings& settings, std::vector<Server> servers) {
  const auto runtime = default_transport_runtime();
  auto task =
      async::spawn(runtime->executor(), async::within(limit, talk(runtime, local, settings, std::move(servers))));
  return task.wait().value().value_or(Result());
}

TEST(IceAgentOnSockets, connects_directly) {
  for (const char* local : {"127.0.0.1:0", "0.0.0.0:0"}) {
    const Result result = talk_within(5s, local, {}, {});
    EXPECT_EQ(result.received, 1000) << local;
    EXPECT_FALSE(result.is_relayed);
  }
}

TEST(IceAgentOnSockets, connects_through_a_real_relay) {
  const TurnServerProcess server;
  const Settings settings{.policy = TransportPolicy::relay, .relayed_wait = 0s};
  const Result result = talk_within(10s, "127.0.0.1:0", settings, {{{server.url()}, "user", SecretText("secret")}});
  EXPECT_EQ(result.received, 1000);
  EXPECT_TRUE(result.is_relayed);
}

}  // namespace
}  // namespace zelto::rtc::ice
