/*
 * Drives the client without a socket or a real clock: the tests hand it the time, take its
 * datagrams and answer them, through `grant_everything` or by hand. They follow the payload from
 * indications into a channel and back, and look for the key in memory.
 */
#include "rtc/stun/turn_client.hpp"

#include <gtest/gtest.h>

#include "rtc/stun/granting_server_test.hpp"
#include "support/memory.hpp"

namespace zelto::rtc::stun {
namespace {

using namespace std::chrono_literals;

const Instant start{1h};
const Endpoint server(boost::asio::ip::make_address("192.0.2.1"), 3478);
const Endpoint peer(boost::asio::ip::make_address("203.0.113.5"), 4000);

TEST(TurnClient, carries_datagrams_in_indications_and_then_in_a_channel) {
  TurnClient client(start, server, "user", SecretText("secret"));
  grant_everything(start, client);
  client.permit(start, peer.address());
  grant_everything(start, client);

  const auto indication = Message::parse(client.wrap(peer, as_bytes("hello"))).value();
  EXPECT_EQ(indication.method(), Method::send);
  EXPECT_EQ(indication.address(Attribute::xor_peer_address), peer);
  EXPECT_EQ(indication.text(Attribute::data), "hello");

  client.bind_channel(start, peer);
  EXPECT_TRUE(looks_like_message(client.wrap(peer, as_bytes("hello")))) << "the channel is not granted yet";
  grant_everything(start, client);
  // Channel 0x4000, then the length 0x0005, then the five letters: 9 bytes. The size is given
  // because the text would otherwise end at its first zero byte.
  EXPECT_EQ(as_text(client.wrap(peer, as_bytes("hello"))), std::string_view("\x40\0\0\5hello", 9));

  struct Case {
    std::string_view datagram;
    std::optional<std::string_view> payload;
  };
  // Bytes behind the stated length are ignored, and a length of 0 gives an empty payload, not
  // nothing. Nothing comes back when 6 bytes are stated and 5 are there, when channel 0x4001 was
  // never bound, or when the header is cut to 3 bytes.
  const Case cases[] = {
      {{"\x40\0\0\5hello", 9}, "hello"},      {{"\x40\0\0\5hello\0\0\0", 12}, "hello"}, {{"\x40\0\0\0", 4}, ""},
      {{"\x40\0\0\6hello", 9}, std::nullopt}, {{"\x40\1\0\5hello", 9}, std::nullopt},   {{"\x40\0\0", 3}, std::nullopt},
  };
  for (const Case& c : cases) {
    const auto received = client.unwrap(as_bytes(c.datagram));
    ASSERT_EQ(received.has_value(), c.payload.has_value());
    if (!received) continue;
    EXPECT_EQ(received->peer, peer);
    EXPECT_EQ(as_text(received->payload), c.payload);
  }
}

TEST(TurnClient, falls_back_to_indications_when_a_channel_lapses) {
  TurnClient client(start, server, "user", SecretText("secret"));
  grant_everything(start, client);
  client.bind_channel(start, peer);
  grant_everything(start, client);
  // The server grants the address again, but no longer answers for the channel.
  Instant now = start;
  // Each round jumps to the client's next deadline, so eleven minutes pass without waiting. That
  // is longer than the ten minutes a channel lasts unless it is renewed.
  while (now < start + 11min) {
    now = client.deadline().value();
    client.on_deadline(now);
    while (const auto datagram = client.take_datagram()) {
      const auto request = Message::parse(datagram->bytes).value();
      if (request.method() != Method::refresh) continue;
      // The answer repeats the request's id, by which the client can match the two.
      client.on_datagram(now, MessageWriter(Method::refresh, Class::success, request.id())
                                  .number(Attribute::lifetime, 600)
                                  .integrity(long_term_key("user", "realm", "secret"))
                                  .take());
    }
  }
  EXPECT_TRUE(client.is_allocated());
  EXPECT_TRUE(looks_like_message(client.wrap(peer, as_bytes("hello"))));
}

#ifndef ZELTO_SANITIZED
TEST(TurnClient, leaves_no_key_in_memory) {
  std::string trace;
  {
    const auto key = long_term_key("user", "realm", "secret");
    // The trace outlives the key. Finding it once here shows that the search works, without which
    // the 0 at the end would prove nothing.
    trace = test::trace_of(as_text(key));
    EXPECT_EQ(test::count_in_memory(trace), 1);
  }
  {
    TurnClient client(start, server, "user", SecretText("secret"));
    grant_everything(start, client);
    // One copy while the client lives: the exchange with the server left no second one.
    EXPECT_EQ(test::count_in_memory(trace), 1);
  }
  EXPECT_EQ(test::count_in_memory(trace), 0);
}
#endif

}  // namespace
}  // namespace zelto::rtc::stun
