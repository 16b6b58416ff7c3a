#include "platform/loopback.hpp"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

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
}

}  // namespace
}  // namespace zelto::platform
