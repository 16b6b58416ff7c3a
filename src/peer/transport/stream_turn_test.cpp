#include <gtest/gtest.h>

#include <future>

#include "async/inherited_sockets_test.hpp"
#include "async/task.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "peer/transport/scripted_relay_test.hpp"
#include "peer/transport/stream_turn_runtime.hpp"
#include "peer/transport/stream_turn_socket.hpp"
#include "rtc/addresses.hpp"
#include "rtc/datagram_sender.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using Runtime = std::shared_ptr<ZeltoStreamTurnRuntime>;
using Connection = ScriptedRelay::Connection;

const rtc::Endpoint mapped = rtc::parse_endpoint("192.0.2.1:40000").value();
const rtc::Endpoint loopback = rtc::parse_endpoint("127.0.0.1:0").value();

rtc::ice::Server server(std::vector<std::string> urls) {
  return {std::move(urls), "user", SecretText("secret")};
}

Runtime make_runtime(std::vector<std::string> urls) {
  return build_stream_turn_runtime("127.0.0.1:0", {server(std::move(urls))}).value().runtime;
}

std::unique_ptr<ZeltoStreamTurnSocket> bind_socket(const Runtime& runtime) {
  auto socket = std::get<0>(rtc::bind_udp_socket(*runtime, loopback));
  return std::unique_ptr<ZeltoStreamTurnSocket>(static_cast<ZeltoStreamTurnSocket*>(socket.release()));
}

/// Channel data.
Bytes datagram(std::size_t size, std::uint8_t content = 0) {
  Bytes bytes;
  ByteWriter(bytes).u16(0x4000).u16(static_cast<std::uint16_t>(size - 4));
  bytes.resize(size, content);
  return bytes;
}

async::Awaitable<rtc::SocketError> end_of(ZeltoStreamTurnSocket& socket) {
  auto ended = socket.streams().at(0)->has_ended().values();
  while (!co_await async::take(ended)) continue;
  co_return std::get<rtc::SocketError>(socket.try_send({mapped, datagram(8)}));
}

TEST(StreamTurnServers, are_replaced_by_addresses_that_the_stack_can_reach) {
  const struct {
    const char* local;
    std::vector<std::string> urls;
    std::vector<std::string> rewritten;
    Duration start_delay;
  } cases[] = {
      {"0.0.0.0:0",
       {"stun:h:1", "turn:h:3478?transport=udp", "turn:h:3478?transport=tcp"},
       {"stun:h:1", "turn:h:3478?transport=udp", "turn:192.0.2.1:40000?transport=udp"},
       1200ms},
      {"[::]:0",
       {"turns:h:443?transport=tcp", "turn:[::1]?transport=tcp"},
       {"turn:[2001:db8::1]:40000?transport=udp", "turn:[2001:db8::1]:40001?transport=udp"},
       0s},
  };
  for (const auto& [local, urls, rewritten, start_delay] : cases) {
    const auto result = build_stream_turn_runtime(local, {server(urls)}).value();
    EXPECT_EQ(result.servers[0].urls, rewritten);
    const auto& over_stream = result.servers[0].urls_over_stream;
    EXPECT_EQ(over_stream, std::vector(rewritten.end() - std::ssize(over_stream), rewritten.end()));
    EXPECT_EQ(over_stream.size(), result.runtime->endpoints().size());
    EXPECT_EQ(result.servers[0].username, "user");
    EXPECT_EQ(result.servers[0].credential, "secret");
    EXPECT_EQ(result.runtime->endpoints()[0].start_delay, start_delay);
  }
  const auto endpoints = make_runtime(cases[1].urls)->endpoints();
  EXPECT_EQ(endpoints[0].server.port, 443);
  EXPECT_TRUE(endpoints[0].server.tls);
  EXPECT_EQ(endpoints[1].server.host, "::1");
  EXPECT_FALSE(endpoints[1].server.tls);

  EXPECT_FALSE(build_stream_turn_runtime("0.0.0.0:0", {server({"stun:h", "turn:h", "stuns:h"})}));
}

TEST(StreamTurnServers, may_be_out_of_reach) {
  const std::string tcp = "turn:h?transport=tcp";
  const struct {
    const char* local;
    std::vector<std::string> urls;
    const char* sentence;
  } cases[] = {
      {"0.0.0.0:0", {"turns:h:5349?transport=udp"}, "TURN-over-DTLS is not a TLS-over-TCP endpoint"},
      {"0.0.0.0:0", std::vector<std::string>(9, tcp), "Too many stream TURN endpoints"},
      {"localhost:0", {tcp}, "Stream TURN requires a literal local bind address"},
  };
  for (const auto& [local, urls, sentence] : cases) {
    try {
      build_stream_turn_runtime(local, {server(urls)});
      ADD_FAILURE() << sentence;
    } catch (const EngineError& error) {
      EXPECT_STREQ(error.what(), sentence);
    }
  }
}

struct Ending {
  rtc::SocketError error;
  Duration after;
};

async::Awaitable<Ending> watch_end(Runtime runtime, bool sends_much) {
  const Instant begin = SteadyClock::now();
  const auto socket = bind_socket(runtime);
  socket->try_send({mapped, datagram(8)});
  while (sends_much && std::holds_alternative<rtc::Sent>(socket->try_send({mapped, datagram(60'000)}))) continue;
  const auto error = co_await end_of(*socket);
  co_return Ending{error, SteadyClock::now() - begin};
}

TEST(TurnStream, tells_why_it_ended) {
  const auto hold = [](Connection& client) { client.hold(); };
  const struct {
    const char* scheme;
    std::function<void(Connection&)> script;
    const char* sentence;
    Duration patience = 0s;
  } cases[] = {
      {"turns", hold, "TURN stream connection timed out", 3s},
      {"turn", hold, "TURN stream write timed out", 3s},
      {"turn", [](Connection& client) { client.read(8); }, "End of file"},
      {"turn",
       [](Connection& client) {
         client.read(8);
         client.send(BytesView(datagram(12)).first(10));
       },
       "End of file"},
      {"turn",
       [&](Connection& client) {
         client.send(Bytes{0x50, 0, 0, 0});
         client.hold();
       },
       "Malformed or oversized TURN stream packet"},
  };
  std::deque<ScriptedRelay> relays;
  std::vector<async::Task<Ending>> endings;
  for (const auto& [scheme, script, sentence, patience] : cases) {
    const auto runtime = make_runtime({relays.emplace_back(script).url(scheme)});
    endings.push_back(async::spawn(runtime->executor(), watch_end(runtime, patience > 0s)));
  }
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const Ending ending = endings[i].wait().value();
    EXPECT_EQ(ending.error.text, cases[i].sentence) << i;
    EXPECT_EQ(ending.error.kind, std::errc::connection_refused) << i;
    EXPECT_GE(ending.after, cases[i].patience) << i;
    EXPECT_LT(ending.after, cases[i].patience + 2s) << i;
  }
}

async::Awaitable<Bytes> next_datagram(rtc::TransportUdpSocket& socket, rtc::Endpoint source) {
  Bytes storage(rtc::TransportUdpSocket::receive_storage);
  rtc::Arrivals arrivals(socket, storage);
  const auto received = std::get<rtc::Received>(co_await async::take(arrivals));
  EXPECT_EQ(received.source, source);
  co_return Bytes(received.contents.begin(), received.contents.end());
}

async::Awaitable<> exchange(Runtime runtime) {
  const auto inherited = async::inherited_sockets();
  const auto socket = bind_socket(runtime);
  const Bytes first = datagram(1001, 1);
  const Bytes last = datagram(501, 3);
  Bytes joined = first;
  append(joined, first);
  append(joined, last);
  EXPECT_TRUE(std::holds_alternative<rtc::Sent>(socket->try_send({mapped, joined, first.size()})));
  for (const Bytes& expected : {first, first, last}) EXPECT_EQ(co_await next_datagram(*socket, mapped), expected);
  EXPECT_EQ(async::inherited_sockets(), inherited);

  const auto error = std::get<rtc::SocketError>(socket->try_send({mapped, Bytes{0x50, 0, 0, 0}}));
  EXPECT_EQ(error.text, "Malformed or oversized TURN stream packet");

  // Everything else takes its usual way.
  const rtc::Endpoint own = socket->local_address();
  EXPECT_TRUE(std::holds_alternative<rtc::Sent>(socket->try_send({own, last})));
  EXPECT_EQ(co_await next_datagram(*socket, own), last);
}

TEST(TurnStream, carries_datagrams_both_ways) {
  ScriptedRelay relay([](Connection& client) {
    const Bytes frames = client.read(1004 + 1004 + 504);
    client.send(BytesView(frames).first(1500));
    client.send(BytesView(frames).subspan(1500));
    client.hold();
  });
  const auto runtime = make_runtime({relay.url()});
  EXPECT_EQ(runtime->stream_protocol(), StreamProtocol::none);
  EXPECT_TRUE(async::spawn(runtime->executor(), exchange(runtime)).wait().has_value());
  EXPECT_EQ(runtime->stream_protocol(), StreamProtocol::tcp);
}

/// Sends until there is no room, then lets several senders wait, and leaves.
async::Awaitable<std::size_t> send_with_others(Runtime runtime) {
  const auto socket = bind_socket(runtime);
  std::size_t sent = 0;
  while (std::holds_alternative<rtc::Sent>(socket->try_send({mapped, datagram(8)}))) ++sent;
  std::deque<rtc::DatagramSender> senders;
  std::vector<async::Task<>> waiting;
  for (int i = 0; i < 3; ++i) {
    senders.emplace_back(*socket).send(mapped, datagram(8));
    const auto wait = [](rtc::DatagramSender& sender) -> async::Awaitable<> { co_await async::take(sender); };
    waiting.push_back(async::spawn(co_await boost::asio::this_coro::executor, wait(senders.back())));
  }
  for (auto& sender : waiting) {
    (co_await sender.join()).value();
    ++sent;
  }
  co_return sent;
}

TEST(TurnStream, makes_senders_wait_and_writes_everything_before_it_ends) {
  std::promise<std::size_t> size;
  ScriptedRelay relay([&](Connection& client) { size.set_value(client.read().size()); });
  const auto runtime = make_runtime({relay.url()});
  EXPECT_EQ(async::spawn(runtime->executor(), send_with_others(runtime)).wait().value(), TurnStream::capacity + 3);
  EXPECT_TRUE(async::spawn(runtime->executor(), shutdown_stream_turn(runtime)).wait().has_value());
  EXPECT_EQ(size.get_future().get(), 8 * (TurnStream::capacity + 3));
}

async::Awaitable<rtc::SocketError> hear_something(Runtime runtime) {
  const auto socket = bind_socket(runtime);
  socket->try_send({socket->local_address(), datagram(8)});
  co_await next_datagram(*socket, socket->local_address());
  co_return co_await end_of(*socket);
}

async::Awaitable<Duration> connect(Runtime runtime) {
  const Instant begin = SteadyClock::now();
  const auto socket = bind_socket(runtime);
  socket->try_send({mapped, datagram(8)});
  co_await next_datagram(*socket, mapped);
  co_return SteadyClock::now() - begin;
}

TEST(TurnStream, leaves_the_first_word_to_udp) {
  const auto echo = [](Connection& client) { client.send(client.read(8)); };
  ScriptedRelay unused(echo);
  ScriptedRelay used(echo);
  const std::string udp = "turn:127.0.0.1:9?transport=udp";
  const auto with_udp = make_runtime({udp, unused.url()});
  const auto without_udp = make_runtime({udp, used.url()});
  auto heard = async::spawn(with_udp->executor(), hear_something(with_udp));
  auto connected = async::spawn(without_udp->executor(), connect(without_udp));
  EXPECT_EQ(heard.wait().value().text, "TURN stream closed");
  EXPECT_FALSE(unused.was_used());
  const Duration patience = connected.wait().value();
  EXPECT_GE(patience, 1200ms);
  EXPECT_LT(patience, 3s);
}

async::Awaitable<std::size_t> bind_many(Runtime runtime) {
  std::vector<std::unique_ptr<rtc::TransportUdpSocket>> sockets;
  while (true) {
    auto socket = rtc::bind_udp_socket(*runtime, loopback);
    if (const auto* error = std::get_if<rtc::SocketError>(&socket)) {
      EXPECT_EQ(error->text, "Too many live TURN streams");
      co_return sockets.size();
    }
    sockets.push_back(std::get<0>(std::move(socket)));
  }
}

TEST(TurnStream, is_one_of_a_limited_number) {
  const auto runtime = make_runtime(std::vector<std::string>(8, "turn:127.0.0.1:9?transport=tcp"));
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(async::spawn(runtime->executor(), bind_many(runtime)).wait().value(), 8u);
    EXPECT_TRUE(async::spawn(runtime->executor(), shutdown_stream_turn(runtime)).wait().has_value());
  }
}

}  // namespace
}  // namespace zelto::peer
