/*
 * Checks how DatagramSender joins, holds back and refuses datagrams, using a socket that writes
 * down each call as the port and its segments. The socket can be told to be full.
 */
#include "rtc/datagram_sender.hpp"

#include <gtest/gtest.h>

#include "rtc/addresses.hpp"

namespace zelto::rtc {
namespace {

/// Takes down what it is given, one text for each call, and refuses or makes wait as told.
class RecordingSocket : public TransportUdpSocket {
public:
  Endpoint local_address() const override { return {}; }
  // Small enough for the fourth datagram to port 2 to need a second call.
  std::size_t max_transmit_segments() const override { return 3; }
  SendResult try_send(const Transmit& transmit) override {
    if (is_full) return NotNow{};
    // Port 9 plays the destination that cannot be reached.
    if (transmit.destination.port() == 9) return SocketError{std::errc::network_unreachable, "unreachable"};
    std::string call = std::to_string(transmit.destination.port()) + ":";
    const std::size_t segment = transmit.segment_size.value_or(transmit.contents.size());
    // Cuts the contents where the segments end: "aabbc" with a segment of 2 gives "aa bb c".
    for (std::size_t at = 0; at < transmit.contents.size(); at += segment) {
      call += " ";
      call += as_text(transmit.contents).substr(at, segment);
    }
    calls.push_back(call);
    return Sent{};
  }
  ReceiveResult try_receive(std::span<std::uint8_t>) override { return NotNow{}; }
  async::WatchList& room() override { return watchers_; }
  async::WatchList& arrivals() override { return watchers_; }

  bool is_full = false;
  std::vector<std::string> calls;

private:
  async::WatchList watchers_;
};

TEST(DatagramSender, joins_neighbours_without_changing_order_or_borders) {
  RecordingSocket socket;
  DatagramSender sender(socket);
  // "c" is shorter and so closes the first call, "d" opens one with segment size 1, and "ee" is
  // too long to join it.
  const std::pair<std::uint16_t, const char*> datagrams[] = {{1, "aa"}, {1, "bb"}, {1, "c"},  {1, "d"}, {1, "ee"},
                                                             {2, "ff"}, {2, "gg"}, {2, "hh"}, {2, "ii"}};
  for (const auto& [port, text] : datagrams) {
    EXPECT_TRUE(sender.send(Endpoint(boost::asio::ip::udp::v4(), port), as_bytes(text)));
  }
  EXPECT_TRUE(sender.flush());
  EXPECT_EQ(socket.calls, (std::vector<std::string>{"1: aa bb c", "1: d", "1: ee", "2: ff gg hh", "2: ii"}));
}

TEST(DatagramSender, keeps_what_finds_no_room_and_goes_on_after_a_refusal) {
  RecordingSocket socket;
  DatagramSender sender(socket);
  const auto to = [](std::uint16_t port) { return Endpoint(boost::asio::ip::udp::v4(), port); };
  socket.is_full = true;
  // Succeeds although the socket is full, because nothing was held and the datagram is only
  // stored.
  EXPECT_TRUE(sender.send(to(1), as_bytes("a")));
  // Another destination forces "a" out first, which fails, so "b" is not taken and has to be
  // offered again below.
  EXPECT_FALSE(sender.send(to(9), as_bytes("b")));
  EXPECT_FALSE(sender.flush());
  socket.is_full = false;
  EXPECT_TRUE(sender.send(to(9), as_bytes("b")));
  // This pushes out "b", whose refusal is noted but does not make the call fail.
  EXPECT_TRUE(sender.send(to(1), as_bytes("c")));
  EXPECT_TRUE(sender.flush());
  EXPECT_EQ(socket.calls, (std::vector<std::string>{"1: a", "1: c"}));
  EXPECT_EQ(sender.take_refusal().value().destination, to(9));
  EXPECT_FALSE(sender.take_refusal());
}

}  // namespace
}  // namespace zelto::rtc
