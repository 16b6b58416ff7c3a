#include "net/http_client.hpp"

#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sched.h>
#include <sys/mount.h>

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>
#include <csignal>
#include <fstream>
#include <thread>

#include "async/inherited_sockets_test.hpp"
#include "net/curl_line.hpp"
#include "support/local_services.hpp"

namespace zelto::net {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;

/// What came of a request, in few words.
std::string tell(const HttpResult<SecretText>& result) {
  constexpr const char* failures[] = {"unsendable", "no address", "no connection", "no trust",
                                      "timed out",  "cut",        "too large"};
  if (!result) return failures[static_cast<std::size_t>(result.error())];
  return std::string(result->view().substr(0, 40));
}

async::Awaitable<HttpResult<SecretText>> ask(HttpClient client, HttpRequest request) {
  auto answer = co_await client.send(std::move(request));
  if (!answer) co_return tl::unexpected(answer.error());
  co_return co_await answer->body();
}

class Http : public testing::Test {
protected:
  int count(std::string_view what) { return json::from_value<int>(services_.control(what)); }

  std::string ask_for(std::string_view address, const HttpClient& client) {
    return tell(runtime_.spawn(ask(client, {.url = *Url::parse(address), .largest_answer = 1'000})).wait().value());
  }

  test::LocalServices services_;
  async::Runtime runtime_{{"test"}};
};

constexpr const char* address = "https://localhost:9443/x";

TEST_F(Http, requests_go_out_as_they_are_written) {
  const HttpClient client({.time_limit = 10s});
  const auto send = [&](HttpRequest request) { runtime_.spawn(ask(client, std::move(request))).wait(); };
  const auto at = [](std::string_view path) { return *Url::parse("https://localhost:9443" + std::string(path)); };
  send({.url = at("/a/./b?key=eq.%5Cx0a&select=id,devices!inner(name)&name=a+b*"),
        .headers = {{"apikey", SecretText("schl\xc3\xbcssel")}, {"accept", SecretText("text/plain")}}});
  send({.url = at("/a"),
        .headers = {{"Authorization", SecretText("Bearer x")}},
        .json = SecretText("{\"a\":\"\xc3\xbc\"}")});
  send({.url = at("/a"), .json = SecretText()});
  send({.url = at("/a"), .headers = {{"apikey", SecretText("x\r\nHost: y")}}});
  EXPECT_EQ(
      services_.requests(),
      (std::vector<std::string>{"GET /a/b?key=eq.%5Cx0a&select=id,devices!inner(name)&name=a+b* HTTP/1.1\r\n"
                                "Host: localhost:9443\r\napikey: schl\xc3\xbcssel\r\naccept: text/plain\r\n\r\n",
                                "POST /a HTTP/1.1\r\nHost: localhost:9443\r\nAuthorization: Bearer x\r\n"
                                "Content-Type: application/json\r\nContent-Length: 10\r\n\r\n{\"a\":\"\xc3\xbc\"}",
                                "POST /a HTTP/1.1\r\nHost: localhost:9443\r\nContent-Length: 0\r\n\r\n"}));
}

TEST_F(Http, each_fault_has_its_kind) {
  const HttpClient client({.time_limit = 10s});
  const HttpClient impatient({.time_limit = 400ms});
  const std::pair<const char*, const char*> answers[] = {
      {R"({"body":"ok"})", "ok"},
      {R"({"body":"ok","status":302})", "ok"},
      {R"({"body":"","unannounced":true})", ""},
      {R"({"body":"ok","size":1000})", "ok"},
      {R"({"body":"ok","size":1001})", "too large"},
      {R"({"body":"ok","size":1000,"unannounced":true})", "ok"},
      {R"({"body":"ok","size":1001,"unannounced":true})", "too large"},
      {R"({"body":"ok","deliver":1,"cut":true})", "cut"},
      {R"({"body":"ok","deliver":1,"cut":true,"unannounced":true})", "cut"},
      {R"({"body":"ok","deliver":1})", "timed out"},
      {R"({"silent":true})", "timed out"},
  };
  for (const auto& [fault, expected] : answers) {
    services_.spoil("/x", fault);
    const std::string told = ask_for(address, expected == std::string_view("timed out") ? impatient : client);
    EXPECT_EQ(told.substr(0, std::string_view(expected).size()), expected) << fault;
  }
  const std::pair<const char*, const char*> addresses[] = {
      {"http://localhost:9443/x", "unsendable"},
      {"https://nowhere.invalid/x", "no address"},
      {"https://localhost:9/x", "no connection"},
      {"https://127.0.0.1:9443/x", "no trust"},
  };
  for (const auto& [wrong, expected] : addresses) EXPECT_EQ(ask_for(wrong, client), expected) << wrong;
}

/// A service that is just being restarted drops whoever comes; that is no refusal.
TEST_F(Http, a_connection_that_breaks_before_tls_stands_is_cut) {
  const std::string handshake_failure("\x15\x03\x03\0\x02\x02\x28", 7);
  const struct {
    std::string answer;
    bool resets;
    const char* expected;
  } cases[] = {{"", false, "cut"}, {"", true, "cut"}, {handshake_failure, false, "no trust"}};
  for (const auto& [answer, resets, expected] : cases) {
    boost::asio::io_context context;
    tcp::acceptor acceptor(context, {boost::asio::ip::address_v4::loopback(), 0});
    std::thread service([&] {
      tcp::socket client = acceptor.accept();
      std::array<char, 4096> hello;
      client.read_some(boost::asio::buffer(hello));
      write(client, boost::asio::buffer(answer));
      client.set_option(tcp::socket::linger(resets, 0));
      client.close();  // the destructor would not reset it
    });
    const HttpClient client({.time_limit = 10s});
    EXPECT_EQ(ask_for(fmt::format("https://localhost:{}/", acceptor.local_endpoint().port()), client), expected);
    service.join();
  }
}

TEST_F(Http, the_status_is_known_before_the_body_and_pieces_before_the_end) {
  const HttpClient client({.time_limit = 400ms});
  services_.spoil("/x", R"({"status":503,"body":"first and last","deliver":5})");
  const auto read = [](HttpClient client) -> async::Awaitable<std::string> {
    auto answer = (co_await client.send({.url = *Url::parse(address)})).value();
    const std::string status = fmt::format("{} {} ", answer.status(), answer.length().value());
    const auto piece = co_await answer.next_piece();
    co_return status + tell(piece) + ", " + tell(co_await answer.next_piece());
  };
  EXPECT_EQ(runtime_.spawn(read(client)).wait().value(), "503 14 first, timed out");
}

TEST_F(Http, a_long_body_may_take_longer) {
  const HttpClient client({.time_limit = 400ms});
  services_.spoil("/x", R"({"body":"ok","deliver":1})");
  const Instant begin = SteadyClock::now();
  const auto answer = runtime_.spawn(ask(client, {.url = *Url::parse(address), .time_for_body = 600ms})).wait().value();
  EXPECT_EQ(tell(answer), "timed out");
  EXPECT_GE(SteadyClock::now() - begin, 990ms);  // curl counts in whole milliseconds
}

TEST_F(Http, dropping_the_task_ends_the_request) {
  services_.spoil("/x", R"({"silent":true})");
  const HttpClient client({.time_limit = 1h});
  auto task = runtime_.spawn(ask(client, {.url = *Url::parse(address)}));
  while (services_.requests().empty()) std::this_thread::sleep_for(1ms);
  task.abort();
  EXPECT_TRUE(task.wait().ended_abnormally());
  while (count("abandoned") != 1) std::this_thread::sleep_for(1ms);

  // The services outlive somebody who gives up in the middle of a request.
  const int connections = count("connections");
  auto upload =
      runtime_.spawn(ask(client, {.url = *Url::parse(address), .json = SecretText(std::string(50'000'000, 'x'))}));
  while (count("connections") == connections) std::this_thread::sleep_for(1ms);
  upload.abort();
  EXPECT_TRUE(upload.wait().ended_abnormally());
  EXPECT_EQ(ask_for("https://localhost:9443/auth/v1/settings", client).substr(0, 2), "{\"");
}

TEST_F(Http, a_kept_connection_serves_the_next_request_but_no_request_goes_out_twice) {
  const HttpClient client({.time_limit = 10s});
  ask_for(address, client);
  for (const int socket : async::inherited_sockets()) {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    EXPECT_EQ(address.ss_family, AF_UNIX) << "programs that the application starts would get the connection";
  }
  const int connections = count("connections");
  ask_for(address, client);
  EXPECT_EQ(count("connections"), connections);
  services_.spoil("/x", R"({"silent":true,"cut":true})");
  EXPECT_EQ(ask_for(address, client), "cut");
  EXPECT_EQ(services_.requests().size(), 3);
}

TEST_F(Http, a_connection_that_the_service_ended_serves_no_request) {
  const HttpClient client({.time_limit = 10s});
  services_.spoil("/x", R"({"body":"first","leave":true})");
  EXPECT_EQ(ask_for(address, client), "first");
  services_.spoil("/x", R"({"body":"second"})");  // the good-bye has come before the answer to this
  EXPECT_EQ(ask_for(address, client), "second");
}

TEST_F(Http, a_request_that_a_closing_connection_did_not_carry_over_goes_out_again) {
  boost::asio::io_context context;
  tcp::acceptor service(context, {boost::asio::ip::address_v4::loopback(), 0});
  service.set_option(tcp::socket::receive_buffer_size(4'096));
  std::thread serving([&] {
    const auto answer = [](tcp::socket& line, const std::string& text) {
      std::string request;
      boost::system::error_code ignored;
      boost::asio::read_until(line, boost::asio::dynamic_buffer(request), "end", ignored);
      const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n" + text;
      boost::asio::write(line, boost::asio::buffer(answer), ignored);
    };
    tcp::socket first = service.accept();
    answer(first, "first");
    first.wait(tcp::socket::wait_read);
    std::this_thread::sleep_for(50ms);  // nobody reads the next request, so most of it stays with the client
    first.shutdown(tcp::socket::shutdown_send);
    tcp::socket second = service.accept();
    answer(second, "again");
  });
  const HttpClient client({.time_limit = 10s, .https_only = false});
  const auto address = *Url::parse(fmt::format("http://127.0.0.1:{}", service.local_endpoint().port()));
  for (const auto& [size, expected] : {std::pair(0, "first"), std::pair(50'000, "again")}) {
    const SecretText text(std::string(size, 'x') + "end");
    EXPECT_EQ(tell(runtime_.spawn(ask(client, {.url = address, .json = text})).wait().value()), expected);
  }
  serving.join();
}

TEST_F(Http, a_request_that_was_heard_goes_out_once_also_when_the_connection_is_reset) {
  boost::asio::io_context context;
  tcp::acceptor service(context, {boost::asio::ip::address_v4::loopback(), 0});
  std::thread serving([&] {
    tcp::socket line = service.accept();
    std::string request;
    boost::asio::read_until(line, boost::asio::dynamic_buffer(request), "end");
    boost::asio::write(line,
                       boost::asio::buffer(std::string_view("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nfirst")));
    const int at_once = 0;  // the system tells later that something has arrived, or never
    ::setsockopt(line.native_handle(), IPPROTO_TCP, TCP_QUICKACK, &at_once, sizeof(at_once));
    request.clear();
    boost::asio::read_until(line, boost::asio::dynamic_buffer(request), "end");
    std::this_thread::sleep_for(10ms);
    line.set_option(tcp::socket::linger(true, 0));
    line.close();  // the destructor would not reset it
  });
  const HttpClient client({.time_limit = 2s, .https_only = false});
  const auto address = *Url::parse(fmt::format("http://127.0.0.1:{}", service.local_endpoint().port()));
  for (const char* const expected : {"first", "cut"}) {
    const SecretText text("end");
    EXPECT_EQ(tell(runtime_.spawn(ask(client, {.url = address, .json = text})).wait().value()), expected);
  }
  serving.join();
}

TEST_F(Http, a_silent_name_service_holds_nobody_up) {
  // The only name service of this test's own file system is a socket that nobody reads.
  ASSERT_EQ(unshare(CLONE_NEWNS), 0);
  const std::string file = testing::TempDir() + "resolv.conf";
  std::ofstream(file) << "nameserver 127.0.0.1\n";
  ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
  ASSERT_EQ(mount(file.c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr), 0);
  boost::asio::io_context context;
  const boost::asio::ip::udp::socket deaf(context, {boost::asio::ip::address_v4::loopback(), 53});

  const Instant start = SteadyClock::now();
  {
    const async::Runtime runtime({"test"});
    const HttpClient client({.time_limit = 200ms});
    EXPECT_EQ(tell(runtime.spawn(ask(client, {.url = *Url::parse("https://a.example")})).wait().value()), "timed out");
  }
  EXPECT_LT(SteadyClock::now() - start, 2s);
}

TEST(LinesOfAnApplication, leave_its_signals_alone) {
  const auto before = std::signal(SIGPIPE, SIG_DFL);
  std::atomic<int> lines = 10'000;
  std::thread closing([&] {
    for (; lines > 0; --lines) {
      CurlLine line;
      curl_easy_setopt(line.easy(), CURLOPT_NOSIGNAL, 1L);  // as each request does, and its end forgets
      line.start();
      line.stop();
      curl_easy_reset(line.easy());
    }
  });
  int changes = 0;
  while (lines > 0) {
    struct sigaction now;
    sigaction(SIGPIPE, nullptr, &now);
    if (now.sa_handler != SIG_DFL) ++changes;
  }
  closing.join();
  EXPECT_EQ(changes, 0);
  std::signal(SIGPIPE, before);
}

}  // namespace
}  // namespace zelto::net
