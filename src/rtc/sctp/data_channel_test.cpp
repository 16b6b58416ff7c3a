/*
 * Tests data channels between two associations that live on a reactor thread, while the calls come
 * from a pool with two workers. Connection plays the network: pump() runs the timers of both
 * sides, carries packets across until none are left and puts channels that arrive at `there` into
 * a queue. Whatever touches the associations directly is posted to the reactor; the tests use just
 * the DataChannel handles from open().
 */
#include "rtc/sctp/data_channel.hpp"

#include <gmock/gmock.h>

#include <boost/asio/post.hpp>
#include <future>

#include "async/queue.hpp"
#include "async/runtime.hpp"
#include "async/within.hpp"
#include "rtc/sctp/association.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;
using async::Awaitable;

/// Two associations on a reactor thread, without a network between them.
struct Connection {
  Connection() {
    on_reactor([this] {
      const Instant now = SteadyClock::now();
      here->start(now, DtlsRole::active);
      there->start(now, DtlsRole::passive);
    });
    // Timers need a pump even when nobody calls, so one comes about every 5 ms.
    ticking = reactor.spawn([](Connection& connection) -> Awaitable<> {
      while (true) {
        connection.pump();
        co_await async::sleep_for(5ms);
      }
    }(*this));
  }

  ~Connection() {
    // The associations go on the thread that uses them. The pump() that on_reactor() adds after
    // the job finds them gone and returns.
    on_reactor([this] {
      here.reset();
      there.reset();
    });
  }

  // Waits until the job and a pump after it are done, which is why the posted function may hold
  // references to this stack frame.
  void on_reactor(std::function<void()> job) {
    std::promise<void> done;
    boost::asio::post(reactor.executor(), [&] {
      job();
      pump();
      done.set_value();
    });
    done.get_future().wait();
  }

  void pump() {
    // A tick or a posted pump may still come after the destructor has reset both.
    if (!here || !there) return;
    const Instant now = SteadyClock::now();
    here->on_deadline(now);
    there->on_deadline(now);
    // A packet delivered one way may call forth an answer the other way, so it takes a whole pass
    // without packets to end this.
    for (bool moved = true; moved;) {
      moved = false;
      for (auto [from, to] : {std::pair(&*here, &*there), std::pair(&*there, &*here)}) {
        while (const auto packet = from->take_packet()) {
          to->on_packet(now, *packet);
          moved = true;
        }
      }
    }
    // Arrivals are collected from `there` alone, hence open() creates its channels on `here`.
    while (auto event = there->take_event()) {
      if (auto* arrival = std::get_if<ChannelArrived>(&*event)) arrivals.sender.try_send(std::move(arrival->channel));
    }
  }

  /// Opens a channel and gives both ends.
  std::pair<DataChannel, DataChannel> open(const async::Runtime& callers) {
    std::optional<DataChannel> made;
    on_reactor([&] { made = here->create_channel({.label = "c"}); });
    // The pump after the job above has begun to carry the news across; this waits until the other
    // end has come out of the queue.
    auto arrived = callers.spawn(arrivals.receiver.receive()).wait().value();
    return {*made, *arrived};
  }

  std::function<void()> call() {
    // Posts instead of pumping here: the call may come from another thread or from inside an
    // association that pump() is already using.
    return [this] { boost::asio::post(reactor.executor(), [this] { pump(); }); };
  }

  async::QueueEnds<DataChannel> arrivals = async::make_queue<DataChannel>(4);
  std::optional<SctpAssociation> here{call()};
  std::optional<SctpAssociation> there{call()};
  async::Runtime reactor{{.name = "reactor"}};
  async::Task<> ticking;
};

struct DataChannelTest : testing::Test {
  async::Runtime callers{{.name = "callers", .workers = 2}};
};

// Passes over the opened and closed events; nothing is returned once the channel has no more
// events.
Awaitable<std::optional<Bytes>> next_message(DataChannel& channel) {
  while (auto event = co_await channel.next_event()) {
    if (auto* message = std::get_if<ChannelMessage>(&*event)) co_return std::move(message->bytes);
  }
  co_return std::nullopt;
}

TEST_F(DataChannelTest, CarriesMuchBothWaysOnSeveralConnections) {
  constexpr std::uint32_t count = 2000;
  const auto send = [](DataChannel channel) -> Awaitable<> {
    for (std::uint32_t i = 0; i < count; ++i) {
      // Sizes run from 4 bytes for message 0 to 2003 for message 1999. The number in the first
      // four bytes shows a message that is lost, doubled or out of order.
      Bytes message(i % 5000 + 4);
      std::memcpy(message.data(), &i, sizeof i);
      EXPECT_TRUE(co_await channel.send(std::move(message)));
    }
  };
  const auto receive = [](DataChannel channel) -> Awaitable<> {
    for (std::uint32_t i = 0; i < count; ++i) {
      const auto message = co_await next_message(channel);
      if (!message || message->size() != i % 5000 + 4 || std::memcmp(message->data(), &i, sizeof i) != 0) {
        ADD_FAILURE() << "message " << i;
        co_return;
      }
    }
  };
  std::array<Connection, 3> connections;
  std::vector<async::Task<>> tasks;
  for (Connection& connection : connections) {
    const auto [one, other] = connection.open(callers);
    // Both ends send and receive at once: three connections with two ends and two tasks for each
    // end make twelve tasks on two workers.
    for (const DataChannel& channel : {one, other}) {
      tasks.push_back(callers.spawn(send(channel)));
      tasks.push_back(callers.spawn(receive(channel)));
    }
  }
  for (auto& task : tasks) EXPECT_TRUE(task.wait().has_value());
}

TEST_F(DataChannelTest, ASendGivenUpHasSentNothing) {
  Connection connection;
  auto [sender, receiver] = connection.open(callers);
  auto given_up = callers.spawn([](DataChannel channel) -> Awaitable<std::uint32_t> {
    // Nobody reads, so the line fills up in the end.
    std::uint32_t sent = 0;
    while ((co_await async::within(300ms, channel.send(Bytes(50'000, 's')))).value_or(false)) ++sent;
    // The sends have stopped for want of room, so the timer, index 1, has to win against another
    // request of the same size.
    auto room = co_await async::race(channel.room(50'000), async::after(10ms));
    EXPECT_EQ(room.index(), 1U);
    co_return sent;
  }(sender));
  const std::uint32_t sent = given_up.wait().value();
  // More than ten means that over 500,000 bytes were accepted before a send had to wait.
  EXPECT_GT(sent, 10U);

  auto read = callers.spawn([](DataChannel from, DataChannel to, std::uint32_t expected) -> Awaitable<> {
    // Reads exactly as many as were reported sent. Had the abandoned message been queued after
    // all, it would turn up below with 50,000 bytes in place of the 3.
    for (std::uint32_t i = 0; i < expected; ++i) EXPECT_EQ((co_await next_message(from)).value().size(), 50'000U);
    auto room = co_await async::race(to.room(50'000), async::after(5s));
    // A message may be smaller than the room reserved for it: here 3 bytes use room for 50,000.
    EXPECT_TRUE(std::get<0>(std::move(room)).send(Bytes(3)));
    EXPECT_EQ((co_await next_message(from)).value().size(), 3U);
  }(receiver, sender, sent));
  EXPECT_TRUE(read.wait().has_value());
}

// One side waits for a message while the other closes. The second close() must return as well, and
// a send after it must give false rather than wait.
TEST_F(DataChannelTest, CloseWaitsForThePeerAndWakesEveryWaiter) {
  Connection connection;
  auto [sender, receiver] = connection.open(callers);
  auto reading = callers.spawn(next_message(receiver));
  auto closing = callers.spawn([](DataChannel channel) -> Awaitable<> {
    co_await channel.close();
    co_await channel.close();
    EXPECT_FALSE(co_await channel.send(Bytes(1)));
  }(sender));
  EXPECT_TRUE(closing.wait().has_value());
  // The reader got no message, just the end of the events.
  EXPECT_FALSE(reading.wait().value());
  // Closing the other end must also return, though the channel has already ended.
  EXPECT_TRUE(callers.spawn(receiver.close()).wait().has_value());
}

}  // namespace
}  // namespace zelto::rtc
