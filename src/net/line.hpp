#pragma once

#include <boost/asio/compose.hpp>
#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core/bind_handler.hpp>
#include <boost/beast/core/buffer_traits.hpp>
#include <boost/beast/core/buffers_range.hpp>
#include <boost/beast/core/error.hpp>
#include <boost/beast/core/role.hpp>
#include <optional>
#include <string>

#include "async/awaitable.hpp"
#include "base/clock.hpp"
#include "base/secret.hpp"
#include "net/websocket_end.hpp"

namespace zelto::net {

/// What a websocket runs over: a TCP connection, and TLS over it once that has started. A write that the other side
/// does not take in time ends the connection with `boost::beast::error::timeout`.
class Line {
public:
  using executor_type = async::Executor;
  using Socket = boost::asio::ip::tcp::socket;
  using Error = boost::system::error_code;

  Line(const executor_type& executor, Duration write_limit)
      : socket_(executor), write_limit_(write_limit), write_timer_(executor) {}

  executor_type get_executor() { return socket_.get_executor(); }
  Socket& socket() { return socket_; }

  /// False when no address of the host answers.
  async::Awaitable<bool> connect(std::string host, std::uint16_t port);

  /// Nothing when the other side has proved that it is `host`.
  async::Awaitable<std::optional<WebsocketEnd>> start_tls(std::string host);

  void close();

  /// Between the two, all writes have one common deadline, and what has left is wiped where it stood. Otherwise each
  /// write has its own.
  void begin_message() { message_deadline_ = SteadyClock::now() + write_limit_; }
  void end_message() { message_deadline_.reset(); }

  template <class Buffers, class Token>
  auto async_read_some(const Buffers& buffers, Token&& token) {
    // The websocket library reads into memory where earlier messages stood, which may have held a one-time code.
    for (const boost::asio::mutable_buffer part : boost::beast::buffers_range_ref(buffers)) {
      wipe(part.data(), part.size());
    }
    return boost::asio::async_initiate<Token, void(Error, std::size_t)>(
        [this](auto handler, const Buffers& into) {
          tls_ ? tls_->stream.async_read_some(into, std::move(handler))
               : socket_.async_read_some(into, std::move(handler));
        },
        token, buffers);
  }

  template <class Buffers, class Token>
  auto async_write_some(const Buffers& buffers, Token&& token) {
    return boost::asio::async_compose<Token, void(Error, std::size_t)>(
        [this, buffers](auto& self, auto... result) {
          if constexpr (sizeof...(result) == 0) {
            tls_ ? write_in_time(tls_->stream.async_write_some(joined(buffers), boost::asio::deferred), self)
                 : write_in_time(socket_.async_write_some(buffers, boost::asio::deferred), self);
          } else {
            finish_write(self, buffers, result...);
          }
        },
        token, socket_);
  }

  // The end of a websocket, as its library asks for it. The close frames have told both sides that nothing is missing,
  // so nobody has to wait for the end of TLS.
  template <class Handler>
  friend void async_teardown(boost::beast::role_type, Line& line, Handler&& handler) {
    line.close();
    boost::asio::post(line.get_executor(), boost::beast::bind_front_handler(std::forward<Handler>(handler), Error()));
  }
  friend void beast_close_socket(Line& line) { line.close(); }

private:
  static constexpr std::size_t largest_record = 16'384;

  struct Tls {
    Tls(boost::asio::ssl::context ready, Socket& socket) : context(std::move(ready)), stream(socket, context) {}
    boost::asio::ssl::context context;
    boost::asio::ssl::stream<Socket&> stream;
  };

  template <class Write, class Self>
  void write_in_time(Write write, Self& self) {
    write_timer_.expires_at(message_deadline_.value_or(SteadyClock::now() + write_limit_));
    boost::asio::experimental::make_parallel_group(std::move(write), write_timer_.async_wait(boost::asio::deferred))
        .async_wait(boost::asio::experimental::wait_for_one(), std::move(self));
  }

  template <class Self, class Buffers>
  void finish_write(Self& self, const Buffers& buffers, std::array<std::size_t, 2> order, Error error,
                    std::size_t written, Error timer_error) {
    const bool is_late = error && order[0] == 1 && !timer_error;
    if (is_late) close();
    wipe(joined_);
    if (message_deadline_) wipe_front(buffers, written);
    self.complete(is_late ? Error(boost::beast::error::timeout) : error, written);
  }

  /// One record's worth in one piece. Several pieces would be joined on the stack, and stay there.
  template <class Buffers>
  boost::asio::const_buffer joined(const Buffers& buffers) {
    joined_.resize(std::min(boost::beast::buffer_bytes(buffers), largest_record));
    return boost::asio::buffer(joined_, boost::asio::buffer_copy(boost::asio::buffer(joined_), buffers));
  }

  /// The websocket library sends a copy of its own, and would keep it until the next message.
  template <class Buffers>
  static void wipe_front(const Buffers& buffers, std::size_t size) {
    for (const boost::asio::const_buffer part : boost::beast::buffers_range_ref(buffers)) {
      wipe(const_cast<void*>(part.data()), std::min(size, part.size()));
      size -= std::min(size, part.size());
    }
  }

  Socket socket_;
  std::optional<Tls> tls_;
  SecretBytes joined_;
  const Duration write_limit_;
  std::optional<Instant> message_deadline_;
  boost::asio::steady_timer write_timer_;
};

}  // namespace zelto::net
