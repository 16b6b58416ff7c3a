#pragma once

#include <fcntl.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <functional>
#include <string>
#include <thread>

#include "async/open_socket.hpp"
#include "base/bytes.hpp"

namespace zelto::peer {

/// A TURN server on the loopback address that does what a test tells it, with one connection.
class ScriptedRelay {
public:
  class Connection {
  public:
    /// Less when the client stops sending before.
    Bytes read(std::size_t count = SIZE_MAX) {
      Bytes bytes;
      Error end;
      boost::asio::read(socket_, boost::asio::dynamic_buffer(bytes, count), boost::asio::transfer_exactly(count), end);
      return bytes;
    }
    void send(BytesView bytes) {
      Error ignored;
      boost::asio::write(socket_, boost::asio::buffer(bytes.data(), bytes.size()), ignored);
    }
    /// Does nothing until the test is over.
    void hold() { ends_.wait(false); }

  private:
    friend class ScriptedRelay;
    Connection(boost::asio::io_context& context, std::atomic<bool>& ends) : socket_(context), ends_(ends) {}
    boost::asio::ip::tcp::socket socket_;
    std::atomic<bool>& ends_;
  };

  explicit ScriptedRelay(std::function<void(Connection&)> script) {
    async::open_socket(acceptor_, boost::asio::ip::tcp::v4());
    acceptor_.bind({boost::asio::ip::address_v4::loopback(), 0});
    acceptor_.listen();
    address_ = acceptor_.local_endpoint();
    thread_ = std::thread([this, script = std::move(script)] {
      Connection connection(context_, ends_);
      Error error;
      acceptor_.accept(connection.socket_, error);
      if (error || ends_) return;
      fcntl(connection.socket_.native_handle(), F_SETFD, FD_CLOEXEC);  // leaves the client's in the sight of tests
      was_used_ = true;
      script(connection);
    });
  }

  ~ScriptedRelay() {
    ends_ = true;
    ends_.notify_all();
    Error ignored;
    boost::asio::ip::tcp::socket(context_).connect(address_, ignored);  // ends a wait for the first connection
    thread_.join();
  }

  std::string url(std::string_view scheme = "turn") const {
    return fmt::format("{}:127.0.0.1:{}?transport=tcp", scheme, address_.port());
  }
  bool was_used() const { return was_used_; }

private:
  using Error = boost::system::error_code;

  boost::asio::io_context context_;
  boost::asio::ip::tcp::acceptor acceptor_{context_};
  boost::asio::ip::tcp::endpoint address_;
  std::atomic<bool> ends_ = false;
  std::atomic<bool> was_used_ = false;
  std::thread thread_;
};

}  // namespace zelto::peer
