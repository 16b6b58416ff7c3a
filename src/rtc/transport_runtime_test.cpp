/*
 * Sends real datagrams between loopback sockets of the default runtime, and checks how addresses
 * are read and written. Whatever touches a socket runs as a coroutine on the runtime's executor,
 * as the sockets demand, while the test's own thread waits for the result.
 */
#include "rtc/transport_runtime.hpp"

#include <gtest/gtest.h>

#include "async/inherited_sockets_test.hpp"
#include "async/task.hpp"
#include "rtc/addresses.hpp"

namespace zelto::rtc {
namespace {

// Port 0 lets the system choose, so tests that run side by side do not collide.
const Endpoint loopback = parse_endpoint("127.0.0.1:0").value();

/// Sends and gives back what arrives until `count` datagrams are there.
async::Awaitable<std::vector<std::size_t>> sizes_of_arrivals(std::shared_ptr<TransportRuntime> runtime, Bytes contents,
                                                             std::size_t segment_size, std::size_t count) {
  const auto from = std::get<0>(bind_udp_socket(*runtime, loopback));
  const auto to = std::get<0>(bind_udp_socket(*runtime, loopback));
  std::vector<std::uint8_t> storage(TransportUdpSocket::receive_storage);
  Arrivals arrivals(*to, storage);
  // Nothing was sent yet, so this try answers `NotNow` and starts the wait that the sending below
  // must end.
  EXPECT_FALSE(arrivals.try_take());
  EXPECT_TRUE(std::holds_alternative<Sent>(from->try_send({to->local_address(), contents, segment_size})));
  std::vector<std::size_t> sizes;
  Bytes together;
  while (sizes.size() < count) {
    Received received = std::get<Received>(co_await async::take(arrivals));
    EXPECT_EQ(received.source, from->local_address());
    // The kernel may hand over the pieces joined or singly. Counting what `take` gives makes both
    // pass.
    while (!received.contents.empty()) {
      const BytesView datagram = received.take();
      sizes.push_back(datagram.size());
      append(together, datagram);
    }
  }
  EXPECT_EQ(together, contents);
  co_return sizes;
}

TEST(TransportRuntime, datagrams_keep_their_borders_when_they_travel_together) {
  const auto runtime = default_transport_runtime();
  Bytes contents(2500);
  // The values repeat every 256 bytes, and 1000 is no multiple of that: the second piece starts
  // with 232, not 0. Swapped pieces would therefore show.
  for (std::size_t i = 0; i < contents.size(); ++i) contents[i] = static_cast<std::uint8_t>(i);
  // 2500 bytes in segments of 1000 leave 500 for the last. A segment of 2500 covers everything and
  // goes as one plain datagram.
  const std::pair<std::size_t, std::vector<std::size_t>> cases[] = {{1000, {1000, 1000, 500}}, {2500, {2500}}};
  for (const auto& [segment_size, sizes] : cases) {
    auto task = async::spawn(runtime->executor(), sizes_of_arrivals(runtime, contents, segment_size, sizes.size()));
    EXPECT_EQ(task.wait().value(), sizes);
  }
}

TEST(TransportRuntime, an_error_concerns_one_destination) {
  const auto runtime = default_transport_runtime();
  // The runtime is a parameter because a coroutine keeps its parameters in its own frame, while
  // captures would stay in the lambda.
  const auto task = [](std::shared_ptr<TransportRuntime> runtime) -> async::Awaitable<> {
    const auto socket = std::get<0>(bind_udp_socket(*runtime, loopback));
    const Bytes bytes{1, 2, 3};
    // A socket on the loopback address reaches nothing else.
    const auto far = socket->try_send({parse_endpoint("192.0.2.1:9").value(), bytes});
    EXPECT_TRUE(std::holds_alternative<SocketError>(far));
    // The same socket still sends after the error before.
    EXPECT_TRUE(std::holds_alternative<Sent>(socket->try_send({socket->local_address(), bytes})));
    EXPECT_TRUE(std::holds_alternative<SocketError>(socket->try_receive({})));
    co_return;
  };
  EXPECT_TRUE(async::spawn(runtime->executor(), task(runtime)).wait().has_value());
}

TEST(TransportRuntime, its_sockets_stay_in_this_process) {
  // Taken before the socket is bound. The second set is taken while it is open, so a socket that
  // child processes inherit would show up as an extra number.
  const auto before = async::inherited_sockets();
  const auto runtime = default_transport_runtime();
  const auto task = [](std::shared_ptr<TransportRuntime> runtime) -> async::Awaitable<std::set<int>> {
    const auto socket = std::get<0>(bind_udp_socket(*runtime, loopback));
    co_return async::inherited_sockets();
  };
  EXPECT_EQ(async::spawn(runtime->executor(), task(runtime)).wait().value(), before);
}

TEST(Addresses, are_read_strictly_and_written_back) {
  for (const char* text : {"0.0.0.0:0", "127.0.0.1:65535", "[::]:0", "[2001:db8::1]:40000"}) {
    EXPECT_EQ(to_text(parse_endpoint(text).value()), text);
  }
  // Among the refused: a port that is absent, empty or one above 65535, a host name, IPv6 without
  // brackets, where the port could belong to the address, and IPv4 within them.
  for (const char* text :
       {"", ":", "1.2.3.4", "1.2.3.4:", "1.2.3.4:65536", "host:1", "::1:5", "[1.2.3.4]:5", "[::1]"}) {
    EXPECT_FALSE(parse_endpoint(text)) << text;
  }
  for (const auto& address : host_addresses()) EXPECT_FALSE(address.is_loopback());
}

}  // namespace
}  // namespace zelto::rtc
