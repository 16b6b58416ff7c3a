#include "registration/computer/service_connection.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <fstream>

#include "registration/service_test.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

constexpr auto as_result = boost::asio::as_tuple(boost::asio::use_awaitable);

constexpr const char* address = "wss://localhost:9444/v1/ws";

const std::string disconnected = "The connection service disconnected, again";
const std::string untrusted = "The connection service TLS certificate could not be verified";
const std::string rejected = "The connection service rejected the secure transport or sent invalid data";
const std::string ended = "The connection service ended this transport, again";
const std::string closed = "The connection service closed this registration; sign in and register again";
const std::string invalid = "The connection service sent an invalid message";

class Connection : public ServiceTest {
protected:
  /// "fine", or why the line did not open.
  std::string open(std::string_view url = address, Duration limit = 12s) {
    return failure_of([&] { connect(url, limit); });
  }
  std::string next(ServiceConnection& connection) {
    const auto message = run(async::take(connection));
    return message ? "fine" : tell(message.error());
  }
};

TEST_F(Connection, what_fails_at_the_opening_has_its_sentence) {
  EXPECT_EQ(open(), "fine");
  EXPECT_EQ(open("wss://nobody.invalid:9444/v1/ws"), disconnected);
  EXPECT_EQ(open("wss://127.0.0.1:9444/v1/ws"), untrusted) << "a certificate for another name";
  EXPECT_EQ(open("wss://localhost:9444/v2/ws"), rejected);
  EXPECT_EQ(open("https://localhost:9444/v1/ws"), rejected);

  for (const int status : {408, 429, 500, 503, 520, 401, 404}) {
    control("connection_fault", fmt::format("{{\"status\":{}}}", status));
    const bool is_final = status == 401 || status == 404;
    EXPECT_EQ(open(), is_final ? rejected : "The connection service is temporarily unavailable, again") << status;
  }
  control("connection_fault", R"({"hang":true})");
  EXPECT_EQ(open(address, 200ms), "Secure connection timed out, again");

  const std::string trusted = std::getenv("SSL_CERT_FILE");
  ::setenv("SSL_CERT_FILE", "/etc/ssl/certs/ca-certificates.crt", 1);
  EXPECT_EQ(open(), untrusted);
  ::setenv("SSL_CERT_FILE", trusted.c_str(), 1);
  EXPECT_EQ(open(), "fine") << "the trusted certificates are read for each connection";

  control("connection_open", R"({"open":false})");
  EXPECT_EQ(open(), disconnected);
}

TEST_F(Connection, what_the_service_does_wrong_has_its_sentence) {
  const std::string ready = R"({"type":"ready","host":200000001,"protocol":2})";
  const auto frame = [](int opcode, const std::string& text, std::size_t size, bool masked = false) {
    return fmt::format(R"({{"opcode":{},"text":{},"size":{},"masked":{}}})", opcode, json::write(text).view(), size,
                       masked);
  };
  const struct {
    const char* command;
    std::string arguments;
    std::string expected;
  } cases[] = {
      {"send_frame", frame(1, ready, 65'536), "fine"},
      {"send_frame", frame(1, ready, 65'537), rejected},
      {"send_frame", frame(1, ready + "x", 0), "Invalid connection-service response"},
      {"send_frame", frame(1, ready, 0, true), rejected},
      {"send_frame", frame(2, "", 0), invalid},
      {"send_frame", frame(11, "", 0), rejected},
      {"hang_up", R"({"code":1001})", ended},
      {"hang_up", R"({"code":1012})", ended},
      {"hang_up", R"({"code":1013})", ended},
      {"hang_up", "{}", ended},
      {"hang_up", R"({"code":1000})", closed},
      {"hang_up", R"({"code":1008})", closed},
      {"cut", "{}", disconnected},
  };
  for (const auto& [command, arguments, expected] : cases) {
    auto connection = connect();
    control(command, arguments);
    EXPECT_EQ(next(connection), expected) << command << arguments.substr(0, 100);
  }
}

TEST_F(Connection, after_its_end_every_use_fails_at_once) {
  auto connection = connect();
  control("hang_up", R"({"code":1008})");
  EXPECT_EQ(next(connection), closed);
  EXPECT_EQ(next(connection), disconnected);
  EXPECT_EQ(failure_of([&] { run(connection.ping()); }), closed);
  run(std::move(connection).say_goodbye().join());
}

TEST_F(Connection, a_service_that_takes_nothing_is_given_up_after_five_seconds) {
  // Small buffers on the way are full sooner.
  for (const char* buffers : {"tcp_rmem", "tcp_wmem"}) {
    std::ofstream(std::string("/proc/sys/net/ipv4/") + buffers) << "4096 8192 8192";
  }
  auto writing = connect();
  control("stop_reading");
  const auto write = [](ServiceConnection& connection) -> async::Awaitable<> {
    for (;;) co_await send_service_message(connection, wire::client::Agent{std::string(60'000, 'x'), std::nullopt});
  };
  const Instant begin = SteadyClock::now();
  auto written = runtime_.spawn(write(writing));

  auto answering = connect();
  control("stop_reading");
  control("send_frame", R"({"opcode":9,"size":125,"times":20000})");

  auto leaving = connect();
  control("stop_reading");
  const Instant farewell = SteadyClock::now();
  run(std::move(leaving).say_goodbye().join());
  EXPECT_LT(SteadyClock::now() - farewell, 3s) << "nobody waits long for the answer to a goodbye";

  EXPECT_EQ(next(answering), "Connection-service heartbeat reply timed out, again");
  EXPECT_STREQ(written.wait().failure()->what(), "Connection service write timed out");
  const Duration time = SteadyClock::now() - begin;
  EXPECT_GT(time, 5s);
  EXPECT_LT(time, 8s);
}

TEST_F(Connection, waits_can_be_given_up_and_lose_nothing) {
  auto connection = connect();
  const auto read_all = [](ServiceConnection& connection) -> async::Awaitable<std::vector<std::uint32_t>> {
    std::vector<std::uint32_t> hosts;
    while (hosts.size() < 200) {
      const auto ready = co_await async::race(connection, async::after(100us));
      if (ready.index() == 0) hosts.push_back(std::get<wire::server::Ready>(std::get<0>(ready).value()).host);
    }
    co_return hosts;
  };
  auto reading = runtime_.spawn(read_all(connection));
  std::vector<std::uint32_t> expected;
  for (std::uint32_t i = 0; i < 200; ++i) {
    control("say", fmt::format(R"({{"message":{{"type":"ready","host":{},"protocol":2}}}})", i));
    expected.push_back(i);
  }
  EXPECT_EQ(reading.wait().value(), expected);
}

TEST_F(Connection, pings_are_answered_unseen_and_count_as_signs_of_life) {
  auto connection = connect();
  const BootInstant before = BootClock::now();
  EXPECT_LT(connection.last_heard(), before);
  control("send_frame", R"({"opcode":9,"text":"are you there"})");
  control("say", R"({"message":{"type":"early_ice"}})");
  EXPECT_EQ(next(connection), "fine");
  EXPECT_GT(connection.last_heard(), before);
  SecretText pongs;
  while ((pongs = json::write(control("pongs"))) == "[]") std::this_thread::yield();
  EXPECT_EQ(pongs, R"(["are you there"])");

  const BootInstant later = BootClock::now();
  run(connection.ping());
  while (connection.last_heard() < later) std::this_thread::yield();
}

TEST_F(Connection, only_a_goodbye_sends_a_close_frame) {
  auto first = connect();
  run(std::move(first).say_goodbye().join());
  EXPECT_EQ(json::write(control("ends")).view(), R"(["closed"])");
  connect();
  json::Value ends;
  while ((ends = control("ends")).array()->empty()) std::this_thread::yield();
  EXPECT_EQ(json::write(ends).view(), R"(["lost"])");
}

/// An HTTP proxy that gives one fixed answer, and after "200" carries everything both ways.
class Proxy {
public:
  Proxy(const async::Runtime& runtime, std::string answer) : acceptor_(runtime.executor(), {tcp::v4(), 0}) {
    serving_ = runtime.spawn(serve(acceptor_, std::move(answer)));
  }

  std::uint16_t port() const { return acceptor_.local_endpoint().port(); }
  std::string request() { return serving_.wait().value(); }

private:
  static async::Awaitable<std::string> serve(tcp::acceptor& acceptor, std::string answer) {
    tcp::socket client = co_await acceptor.async_accept(boost::asio::use_awaitable);
    std::string request;
    co_await boost::asio::async_read_until(client, boost::asio::dynamic_buffer(request), "\r\n\r\n", as_result);
    co_await boost::asio::async_write(client, boost::asio::buffer(answer), as_result);
    if (answer.starts_with("HTTP/1.0 200 "))
      async::spawn(client.get_executor(), carry(std::move(client))).detach("proxy");
    co_return request;
  }

  static async::Awaitable<> carry(tcp::socket client) {
    tcp::socket service(client.get_executor());
    co_await service.async_connect({boost::asio::ip::address_v4::loopback(), 9444}, as_result);
    auto back = async::spawn(client.get_executor(), carry(service, client));
    co_await carry(client, service);
    co_await back.join();
  }

  static async::Awaitable<> carry(tcp::socket& from, tcp::socket& to) {
    std::array<char, 4096> buffer;
    for (;;) {
      const auto [error, size] = co_await from.async_read_some(boost::asio::buffer(buffer), as_result);
      if (error) break;
      co_await boost::asio::async_write(to, boost::asio::buffer(buffer, size), as_result);
    }
    boost::system::error_code ignored;
    to.shutdown(tcp::socket::shutdown_send, ignored);
  }

  tcp::acceptor acceptor_;
  async::Task<std::string> serving_;
};

TEST_F(Connection, a_proxy_of_the_environment_opens_the_way) {
  const std::string refused = "HTTP proxy rejected CONNECT tunnel, again";
  const struct {
    std::string answer;
    std::string expected;
  } cases[] = {
      {"HTTP/1.0 200 Connection established\r\nVia: x\r\n\r\n", "fine"},
      {"HTTP/1.1 407 Proxy Authentication Required\r\n\r\n", refused},
      {"HTTP/1.1 503 retry in 200 s\r\n\r\n", refused},
      {"HTTP/1.1 200 OK\r\n" + std::string(9000, 'x'), refused},
      {"HTTP/1.1 200 OK\r\n", "HTTP proxy closed during CONNECT, again"},
      {"", "HTTP proxy closed during CONNECT, again"},
  };
  const auto ticket = ticket_of("Front desk");
  for (const auto& [answer, expected] : cases) {
    Proxy proxy(runtime_, answer);
    ::setenv("HTTPS_PROXY", fmt::format("http://me%40home:p%3Ass@127.0.0.1:{}", proxy.port()).c_str(), 1);
    EXPECT_EQ(failure_of([&] {
                auto connection = connect();
                run(log_in_device(connection, ticket, signer_of("Front desk")));
              }),
              expected)
        << answer.substr(0, 40);
    EXPECT_EQ(proxy.request(),
              "CONNECT localhost:9444 HTTP/1.1\r\nHost: localhost:9444\r\n"
              "Proxy-Authorization: Basic bWVAaG9tZTpwOnNz\r\n\r\n");
  }
  EXPECT_EQ(open(), "HTTP proxy connection failed, again");
  ::setenv("NO_PROXY", "LOCALHOST", 1);
  EXPECT_EQ(open(), "fine");
}

}  // namespace
}  // namespace zelto::registration
