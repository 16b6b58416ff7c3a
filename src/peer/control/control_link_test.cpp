#include "peer/control/control_link.hpp"

#include "peer/transport/transport_pair_test.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

TEST(ControlChannel, is_only_what_both_sides_expect) {
  const rtc::ChannelSettings expected{.label = "zelto-control-v1"};
  EXPECT_TRUE(is_control_channel(expected));
  const std::function<void(rtc::ChannelSettings&)> changes[] = {
      [](auto& settings) { settings.label = "zelto-control-v2"; }, [](auto& settings) { settings.ordered = false; },
      [](auto& settings) { settings.max_packet_lifetime = 100; },  [](auto& settings) { settings.max_retransmits = 0; },
      [](auto& settings) { settings.protocol = "other"; },         [](auto& settings) { settings.negotiated = 1; },
  };
  for (const auto& change : changes) {
    rtc::ChannelSettings other = expected;
    change(other);
    EXPECT_FALSE(is_control_channel(other));
  }
}

wire::RecordChannel records(bool is_host) {
  const Bytes one(32, 1), other(32, 2);
  return is_host ? wire::RecordChannel({}, {}, one, other) : wire::RecordChannel({}, {}, other, one);
}

async::Awaitable<std::string> failure_of_receiving(ControlLink& link) {
  try {
    co_await link.receive();
    co_return "";
  } catch (const EngineError& error) {
    co_return error.what();
  }
}

async::Awaitable<> exchange_records() {
  TransportPair pair = co_await TransportPair::make();
  co_await pair.connect(pair.viewer.local_offer);
  co_await until_open(pair.viewer.control_channel);
  rtc::DataChannel channel = (co_await pair.host.incoming_channels.receive()).value();
  ControlLink host(channel, records(true)), viewer(pair.viewer.control_channel, records(false));

  for (const std::size_t size : {0, 1, 4096}) {
    const Bytes record(size, 7);
    EXPECT_EQ(co_await viewer.send(record), async::Sent::yes);
    EXPECT_TRUE(std::ranges::equal(co_await host.receive(), record));
  }
  // One that is too long has not used up its place in the order.
  EXPECT_THROW(co_await viewer.send(Bytes(4097)), wire::RecordChannelError);
  EXPECT_EQ(co_await viewer.send(Bytes(1)), async::Sent::yes);
  EXPECT_EQ((co_await host.receive()).size(), 1u);

  co_await pair.viewer.control_channel.send(Bytes(24), true);
  EXPECT_EQ(co_await failure_of_receiving(host), "Invalid remote control record");
  co_await pair.viewer.control_channel.send(Bytes(4121));
  EXPECT_EQ(co_await failure_of_receiving(host), "Invalid remote control record");
  co_await pair.close();
  EXPECT_EQ(co_await failure_of_receiving(host), "Remote control transport closed");
  EXPECT_EQ(co_await host.send(Bytes(1)), async::Sent::closed);
}

TEST(ControlLink, carries_sealed_records) {
  run(exchange_records());
}

async::Awaitable<> send_last_words() {
  for (int round = 0; round < 20; ++round) {
    TransportPair pair = co_await TransportPair::make();
    co_await pair.connect(pair.viewer.local_offer);
    co_await until_open(pair.viewer.control_channel);
    ControlLink host((co_await pair.host.incoming_channels.receive()).value(), records(true));
    ControlLink viewer(pair.viewer.control_channel, records(false));
    const Bytes record(4096, 7);
    for (int count = 0; count < 50; ++count) EXPECT_EQ(co_await viewer.send(record), async::Sent::yes);
    co_await viewer.close();
    EXPECT_EQ(co_await viewer.send(record), async::Sent::closed);
    co_await close_peer_transport(pair.viewer.transport);
    for (int count = 0; count < 50; ++count) EXPECT_EQ((co_await host.receive()).size(), record.size());
    EXPECT_EQ(co_await failure_of_receiving(host), "Remote control transport closed");
    co_await close_peer_transport(pair.host);
  }
}

TEST(ControlLink, delivers_what_it_took_before_it_closes) {
  run(send_last_words());
}

}  // namespace
}  // namespace zelto::peer
