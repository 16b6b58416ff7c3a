#include "platform/loopback.hpp"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <chrono>

#include "base/clock.hpp"

namespace zelto::platform {
namespace {

using boost::asio::ip::tcp;

TEST(Loopback, tells_whose_connection_it_is) {
  boost::asio::io_context context;
  const tcp::endpoint here(boost::asio::ip::address_v4::loopback(), 0);
  tcp::acceptor listener(context, here);
  const std::uint16_t port = listener.local_endpoint().port();
  const auto is_own = [&](const tcp& kind, const char* address, uid_t user) {
    ::setfsuid(user);  // of this thread: whose files and sockets it makes
    tcp::socket socket(context, kind);
    ::setfsuid(::geteuid());
    socket.connect({boost::asio::ip::make_address(address), port});
    return is_own_loopback_connection(socket.local_endpoint().port(), port);
  };
  EXPECT_TRUE(is_own(tcp::v4(), "127.0.0.1", ::geteuid()));
  EXPECT_TRUE(is_own(tcp::v6(), "::ffff:127.0.0.1", ::geteuid()));
  EXPECT_FALSE(is_own_loopback_connection(port, port));
  if (::geteuid() != 0) return;  // nobody else may do that
  EXPECT_FALSE(is_own(tcp::v4(), "127.0.0.1", 65'534));
  EXPECT_FALSE(is_own(tcp::v6(), "::ffff:127.0.0.1", 65'534));
  for (const char* const way_to_root : {"SUDO_UID", "PKEXEC_UID"}) {
    ::setenv(way_to_root, "65534", 1);
    EXPECT_TRUE(is_own(tcp::v4(), "127.0.0.1", 65'534)) << way_to_root;
    EXPECT_TRUE(is_own(tcp::v6(), "::ffff:127.0.0.1", 65'534)) << way_to_root;
    EXPECT_FALSE(is_own(tcp::v4(), "127.0.0.1", 65'533)) << way_to_root;
    ::unsetenv(way_to_root);
  }
}

TEST(Loopback, tells_it_at_once_however_many_connections_there_are) {
  boost::asio::io_context context;
  tcp::acceptor listener(context, {boost::asio::ip::address_v4::loopback(), 0});
  const tcp::endpoint address = listener.local_endpoint();
  for (int i = 0; i < 3'000; ++i) {
    tcp::socket other(context);
    other.connect(address);
    listener.accept();  // and closes it first, so that the system lists it for a minute and `other` frees its port
  }
  tcp::socket open(context), gone(context);
  for (tcp::socket* const socket : {&open, &gone}) socket->connect(address);
  const std::uint16_t port_of_gone = gone.local_endpoint().port();
  gone.set_option(tcp::socket::linger(true, 0));
  gone.close();
  const Instant start = SteadyClock::now();
  for (int i = 0; i < 100; ++i) {
    EXPECT_TRUE(is_own_loopback_connection(open.local_endpoint().port(), address.port()));
    EXPECT_FALSE(is_own_loopback_connection(port_of_gone, address.port()));
  }
  EXPECT_LT(SteadyClock::now() - start, std::chrono::milliseconds(500));
}

}  // namespace
}  // namespace zelto::platform
