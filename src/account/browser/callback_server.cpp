/*
 * Runs a small web server on a loopback port for the length of one sign-in. The accepting loop
 * sorts out connections that are not the person's own and starts a detached task for each of the
 * rest, which reads the request, has it parsed, answers with a page and puts a good code into the
 * queue. The loop does not stop at a good code; whoever receives the code has to end it.
 */
#include "account/browser/callback_server.hpp"

#include <fmt/format.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "account/browser/callback_request.hpp"
#include "async/blocking.hpp"
#include "async/open_socket.hpp"
#include "async/task.hpp"
#include "async/within.hpp"
#include "base/error.hpp"
#include "platform/loopback.hpp"

namespace zelto::account {
namespace {

using namespace std::chrono_literals;
using boost::asio::ip::tcp;
using Codes = async::QueueSender<SecretText>;

// Errors come back as the first value of a tuple instead of being thrown, so a browser that hangs
// up is an ordinary case here.
constexpr auto result_or_error = boost::asio::as_tuple(boost::asio::use_awaitable);

// The length is counted in bytes of the body, and the connection closes after it, so one
// connection carries one answer.
std::string reply(std::string_view status, std::string_view type, std::string_view body) {
  return fmt::format(
      "HTTP/1.1 {}\r\nContent-Type: {}; charset=utf-8\r\nContent-Length: {}\r\nCache-Control: no-store\r\n"
      "Referrer-Policy: no-referrer\r\n"
      "Content-Security-Policy: default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'\r\n"
      "Connection: close\r\n\r\n{}",
      status, type, body.size(), body);
}

std::string welcome() {
  return reply("200 OK", "text/html",
               "<!doctype html><html><body style=\"font-family:-apple-system,Segoe UI,sans-serif;text-align:center;"
               "padding:48px\"><h2>Signed in to Zelto Remote</h2><p>You can close this tab and return to the app.</p>"
               "</body></html>");
}

std::string refusal() {
  return reply("400 Bad Request", "text/plain", "This is not an authorized Zelto Remote sign-in callback.");
}

/// The head of a request, and perhaps more; empty when none comes in time.
async::Awaitable<SecretBytes> read_loopback_request(tcp::socket& browser) {
  // A head that fills this without an empty line ends the reading with an error.
  constexpr std::size_t largest = 65'536;
  SecretBytes request;
  const auto read =
      co_await async::within(5s, boost::asio::async_read_until(browser, boost::asio::dynamic_buffer(request, largest),
                                                               "\r\n\r\n", result_or_error));
  // No result means that the five seconds ran out; otherwise the first value is the error. In both
  // cases what did arrive is dropped, and the empty request is refused by the parser.
  if (!read || std::get<0>(*read)) request.clear();
  co_return request;
}

// Takes all by value, as the task is detached and runs on beside the loop that started it.
async::Awaitable<> serve_sign_in_callback(tcp::socket browser, std::uint16_t port, SecretText state, Codes codes) {
  const SecretBytes request = co_await read_loopback_request(browser);
  auto code = parse_loopback_callback_request(as_text(request), port, state);
  const std::string answer = code ? welcome() : refusal();
  // The page goes out before the code, since the receiver may end the sign-in as soon as it has
  // the code. How the writing went is ignored: the code counts even if the browser has already
  // gone.
  co_await async::within(2s, boost::asio::async_write(browser, boost::asio::buffer(answer), result_or_error));
  if (code) co_await codes.send(*std::move(code));
}

}  // namespace

tcp::acceptor open_private_listener(const async::Executor& executor) {
  tcp::acceptor listener(executor);
  boost::system::error_code error = async::open_socket(listener, tcp::v4());
  // Port 0 lets the system choose. Each step runs only if the one before went well, so the first
  // error is the one that is left.
  if (!error) listener.bind({boost::asio::ip::address_v4::loopback(), 0}, error);
  if (!error) listener.listen(tcp::acceptor::max_listen_connections, error);
  require(!error, "Cannot open the private sign-in callback");
  return listener;
}

async::Awaitable<> accept_sign_in_callbacks(tcp::acceptor listener, SecretText state, Codes codes) {
  constexpr int most_requests = 256;
  const auto executor = co_await boost::asio::this_coro::executor;
  // Asked once, as the Host header and the ownership check both need the port that was really
  // given.
  const std::uint16_t port = listener.local_endpoint().port();
  for (int requests = 0;;) {
    auto [error, browser] = co_await listener.async_accept(result_or_error);
    // An aborted accept also comes back as a mere error value. Without this check the loop would
    // take it for a passing trouble and go on.
    co_await async::check_aborted();
    if (error) {
      co_await async::sleep_for(100ms);  // the system may have no more room for connections
      continue;
    }
    async::keep_to_process(browser.native_handle());
    const auto peer = browser.remote_endpoint(error);
    // The system has other loopback addresses, too, and whose a connection is can be asked for this one only.
    if (error || peer.address() != boost::asio::ip::address_v4::loopback()) continue;
    // The state stood on the command line of the browser. Whoever read it there could sign the person in as somebody
    // else, and whoever knocks often enough could keep the person out.
    const auto is_own = [from = peer.port(), port] { return platform::is_own_loopback_connection(from, port); };
    // Asking the system may block, so it happens away from the executor. A stranger's connection
    // is dropped without an answer and before the counting.
    if (!co_await async::blocking(is_own)) continue;
    // Request 256 is still served; number 257 makes the loop fail, and the sign-in with it.
    require(++requests <= most_requests, "Sign-in callback request limit reached");
    // Not awaited, so a browser that connects and stays silent does not hold up the next one.
    async::spawn(executor, serve_sign_in_callback(std::move(browser), port, state, codes)).detach("sign-in callback");
  }
}

}  // namespace zelto::account
