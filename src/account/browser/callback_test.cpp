/*
 * Checks the way of a sign-in code from raw text to the queue: first the two parsers alone, with
 * tables of accepted and refused texts, then the listener, then the running server over real
 * sockets. The server tests share a fixture that starts the accepting loop on a runtime with
 * several threads, while the tests themselves connect with blocking sockets. They depend on the
 * server closing each connection, because that is how the end of an answer is found.
 */
#include <fmt/format.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <boost/asio/connect.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include "account/browser/callback_request.hpp"
#include "account/browser/callback_server.hpp"
#include "account/browser/sign_in_answer.hpp"
#include "async/inherited_sockets_test.hpp"
#include "async/runtime.hpp"
#include "base/error.hpp"

namespace zelto::account {
namespace {

using boost::asio::ip::tcp;

TEST(CallbackRequest, must_be_exactly_the_one_that_is_expected) {
  const std::string line = "GET /auth/callback?state=S&code=C HTTP/1.1\r\n";
  const std::string host = "Host: 127.0.0.1:80\r\n";
  const std::string longest(2048, 'c');
  // Builds a request that is right but for its query, so those cases can fail for the query alone.
  const auto request = [&](std::string_view query) {
    return fmt::format("GET /auth/callback?{} HTTP/1.1\r\n{}\r\n", query, host);
  };
  // The second case has a byte in its cookie that is not UTF-8, which is allowed there only. The
  // third is loose wherever that is allowed: "%2F" becomes a slash and "+" a space, the host is in
  // capitals with a space after it, an unknown name stands between, and more text follows the
  // head.
  const std::pair<std::string, std::string> accepted[] = {
      {line + host + "\r\n", "C"},
      {line + host + "Cookie: name=M\xfcller\r\n\r\n", "C"},
      {"GET /auth/callback?code=a%2Fb+c&x=1&state=S HTTP/1.0\r\nAccept: */*\r\nhost:LOCALHOST:80 \r\n\r\nmore",
       "a/b c"},
      {request("state=S&code=" + longest), longest},
  };
  for (const auto& [text, code] : accepted) {
    const auto found = parse_loopback_callback_request(text, 80, "S");
    EXPECT_EQ(found ? found->view() : "none", code) << text;
  }
  // Most cases spoil one detail of a good request: no host, two hosts, another port, the method in
  // small letters, a space too many, a value given twice. The code with 2049 characters is just
  // one longer than the longest accepted one.
  const std::string refused[] = {
      "",
      line + "\r\n",
      line + host + host + "\r\n",
      line + "Host: 127.0.0.1:81\r\n\r\n",
      line + "Host : 127.0.0.1:80\r\n\r\n",
      line + host + "X: \xff\r\n\r\n",
      "POST /auth/callback?state=S&code=C HTTP/1.1\r\n" + host + "\r\n",
      "get /auth/callback?state=S&code=C HTTP/1.1\r\n" + host + "\r\n",
      "GET  /auth/callback?state=S&code=C HTTP/1.1\r\n" + host + "\r\n",
      "GET /auth/callback?state=S&code=C HTTP/2\r\n" + host + "\r\n",
      "GET /auth/callback?state=S&code=C HTTP/1.1 \r\n" + host + "\r\n",
      "GET /auth/callback HTTP/1.1\r\n" + host + "\r\n",
      "GET /auth/callback/?state=S&code=C HTTP/1.1\r\n" + host + "\r\n",
      request("state=T&code=C"),
      request("state=S&state=S&code=C"),
      request("state=S&code=C&code=C"),
      request("state=S"),
      request("state=S&code="),
      request("state=S&code=a%09b"),
      request("state=S&code=" + longest + "c"),
      request("state=S&error=access_denied"),
  };
  for (const std::string& text : refused) EXPECT_FALSE(parse_loopback_callback_request(text, 80, "S")) << text;
}

TEST(SignInAnswer, is_read_from_the_address_that_calls_the_application) {
  // Puts an answer into one line: state, code or "-", and the service's words. Every refusal must
  // have the same sentence, so the table needs only "none" for it.
  const auto tell = [](std::string_view address) -> std::string {
    try {
      const SignInAnswer answer = parse_app_sign_in_answer(address);
      return fmt::format("{} {} {}", answer.state.view(), answer.code ? answer.code->view() : "-", answer.error);
    } catch (const EngineError& failure) {
      EXPECT_STREQ(failure.what(), "This is not a Zelto Remote sign-in answer");
      return "none";
    }
  };
  const std::string ours = "zelto-remote://auth/callback";
  // In the third case the encoded space and line break shrink to one space, and the description
  // wins over the error's short name. Of 500 letters 300 are kept. "state=S#state=S" fails because
  // query and fragment count together, even with equal values.
  const std::pair<std::string, std::string> cases[] = {
      {ours + "?state=S&code=C", "S C "},
      {"ZELTO-REMOTE://auth/callback?state=S#code=C", "S C "},
      {ours + "?state=S&error=denied&error_description=Not%20%0Ayou", "S - Not you"},
      {ours + "?state=S&error=denied", "S - denied"},
      {ours + "?state=S&error=" + std::string(500, 'e'), "S - " + std::string(300, 'e')},
      {ours + "?state=S#state=S", "none"},
      {ours + "?state=&code=C", "none"},
      {ours + "?code=C", "none"},
      {ours + "?state=S&code=a%09b", "none"},
      {ours + "?state=S&code=" + std::string(2049, 'c'), "none"},
      {ours + "?state=S&code=C&code=D", "none"},
      {ours + "/?state=S&code=C", "none"},
      {"zelto-remote://auth:1/callback?state=S&code=C", "none"},
      {"zelto-remote://other/callback?state=S&code=C", "none"},
      {"https://auth/callback?state=S&code=C", "none"},
      {ours + "?state=S&x=" + std::string(8192, 'x'), "none"},
      {"no address", "none"},
  };
  // Cuts the address in the message, as some cases are thousands of characters long.
  for (const auto& [address, expected] : cases) EXPECT_EQ(tell(address), expected) << address.substr(0, 200);
}

TEST(PrivateListener, is_not_given_to_the_browser) {
  const async::Runtime runtime({.name = "test"});
  // Programs started later, such as the browser, would get any socket that can be inherited and
  // could keep the port open. The list must therefore be the same before and after.
  const auto before = async::inherited_sockets();
  const tcp::acceptor listener = open_private_listener(runtime.executor());
  EXPECT_TRUE(listener.local_endpoint().address().is_loopback());
  EXPECT_EQ(async::inherited_sockets(), before);
}

/// A listener for one sign-in, and browsers that come to it.
class CallbackServer : public testing::Test {
protected:
  // The address has to be read before the listener is moved into the server's task.
  CallbackServer() {
    tcp::acceptor listener = open_private_listener(runtime_.executor());
    address_ = listener.local_endpoint();
    server_ = runtime_.spawn(accept_sign_in_callbacks(std::move(listener), SecretText("S"), ends_.sender));
  }

  // An empty endpoint lets the system choose address and port. Errors of writing and reading are
  // ignored, because the server may close early; what arrived until then is the answer, and a
  // connection dropped without one gives an empty text.
  std::string ask(std::string_view request, tcp::endpoint from = {}) {
    tcp::socket socket(context_, from);
    socket.connect(address_);
    boost::system::error_code ended;
    boost::asio::write(socket, boost::asio::buffer(request), ended);
    std::string answer;
    boost::asio::read(socket, boost::asio::dynamic_buffer(answer), ended);
    return answer;
  }

  std::string request(std::string_view state, std::string_view code) {
    return fmt::format("GET /auth/callback?state={}&code={} HTTP/1.1\r\nHost: 127.0.0.1:{}\r\n\r\n", state, code,
                       address_.port());
  }

  boost::asio::io_context context_;
  tcp::endpoint address_;
  // Has room for one code. It is declared before the runtime and the task and so is destroyed
  // after them, when nothing can send any more.
  async::QueueEnds<SecretText> ends_ = async::make_queue<SecretText>(1);
  async::Runtime runtime_{{"test", 4}};
  async::Task<> server_;
};

// The headers that the welcome and the refusal share, up to the empty line before the body.
constexpr const char* security =
    "Cache-Control: no-store\r\nReferrer-Policy: no-referrer\r\n"
    "Content-Security-Policy: default-src 'none'; style-src 'unsafe-inline'; "
    "frame-ancestors 'none'\r\nConnection: close\r\n\r\n";

TEST_F(CallbackServer, welcomes_the_person_and_hands_on_the_code) {
  EXPECT_EQ(ask(request("other", "C")),
            fmt::format("HTTP/1.1 400 Bad Request\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: 56\r\n"
                        "{}This is not an authorized Zelto Remote sign-in callback.",
                        security));
  // Fills the server's whole buffer without ending the head. It is answered as any other wrong
  // request, and the server goes on.
  EXPECT_EQ(ask(std::string(65'536, 'x')).substr(0, 12), "HTTP/1.1 400");
  const std::string welcome = ask(request("S", "C"));
  const std::string head =
      fmt::format("HTTP/1.1 200 OK\r\nContent-Type: text/html; charset=utf-8\r\nContent-Length: 212\r\n{}", security);
  EXPECT_EQ(welcome.substr(0, head.size()), head);
  // The length of the whole answer proves that the 212 announced bytes did come and that nothing
  // follows them.
  EXPECT_EQ(welcome.size(), head.size() + 212);
  // The requests before were refused, so the first code in the queue is that of the good one.
  EXPECT_EQ(runtime_.spawn(ends_.receiver.receive()).wait().value()->view(), "C");
}

// The second connection has the port number of the browser but comes from 127.0.0.2. A look at the
// port alone would find the person's own socket and serve it. Dropping it leaves an empty answer,
// so only the 200 is ruled out.
TEST_F(CallbackServer, takes_nobody_for_another_who_comes_from_the_same_port) {
  tcp::socket browser(context_);
  browser.connect(address_);
  const std::uint16_t port = browser.local_endpoint().port();
  EXPECT_NE(ask(request("S", "C"), {boost::asio::ip::make_address("127.0.0.2"), port}).substr(0, 12), "HTTP/1.1 200");
}

TEST_F(CallbackServer, is_there_for_the_person_however_often_others_knock) {
  if (::geteuid() != 0) GTEST_SKIP() << "Only root can be somebody else";
  // As many strangers as the limit allows requests. If they were counted, the person's own request
  // would be number 257 and end the server.
  for (int i = 0; i < 256; ++i) {
    ::setfsuid(65'534);  // of this thread: whose sockets it makes
    // The socket belongs to the user who is set while it is made. The thread takes its own user
    // back before connecting, as that no longer changes the owner.
    tcp::socket stranger(context_, tcp::v4());
    ::setfsuid(::geteuid());
    stranger.connect(address_);
  }
  EXPECT_EQ(ask(request("S", "C")).substr(0, 12), "HTTP/1.1 200");
}

TEST_F(CallbackServer, gives_up_after_256_requests) {
  std::vector<tcp::socket> silent;
  // They send nothing and still count, as a connection is counted when it is accepted. With the
  // request after them that makes 256, the last that is served.
  for (int i = 0; i < 255; ++i) silent.emplace_back(context_).connect(address_);
  EXPECT_EQ(ask(request("other", "C")).substr(0, 12), "HTTP/1.1 400");
  // Number 257 ends the accepting task, whose failure is then read.
  silent.emplace_back(context_).connect(address_);
  EXPECT_STREQ(server_.wait().failure()->what(), "Sign-in callback request limit reached");
}

}  // namespace
}  // namespace zelto::account
