/*
 * Exercises associations and their channels in simulated time: opening, order, loss, closing,
 * throughput, and how long a small message waits behind a large transfer. In the fixture, make()
 * builds a pair with the faults of its link, connect() does the handshake and open() gives both
 * handles of a new channel. Time passes in run_until() and what builds on it, or where a test
 * moves the clock, so what stands between such calls happens at one instant. The last two tests
 * put a `HostilePeer` in the place of the second association.
 */
#include "rtc/sctp/association.hpp"

#include <gmock/gmock.h>

#include <algorithm>
#include <thread>

#include "async/runtime.hpp"
#include "async/within.hpp"
#include "rtc/sctp/association_pair_test.hpp"
#include "rtc/sctp/channel.hpp"
#include "rtc/sctp/hostile_peer_test.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// Two associations over a link.
struct SctpTest : testing::Test {
  // Replaces an earlier pair, so the pointers are set anew; the clock runs on, and handles that a
  // test still holds outlive their association.
  void make(const LinkFaults& faults = {}, std::uint32_t seed = 1) {
    pair.emplace(clock, faults, seed);
    active = &pair->active;
    passive = &pair->passive;
  }

  void connect() { ASSERT_TRUE(pair->connect()); }
  template <class Condition>
  bool run_until(Condition condition, Duration limit = 60s) {
    return pair->run_until(std::move(condition), limit);
  }
  void run_for(Duration time) { pair->run_for(time); }

  /// Opens a channel at the active side and gives both ends.
  std::pair<DataChannel, DataChannel> open(ChannelSettings settings) {
    DataChannel here = active->association.create_channel(std::move(settings));
    // Events move only in run_until(), so this counts the older arrivals and the new channel lands
    // at this index. Without an arrival, at() throws instead of reading past the end.
    const std::size_t before = passive->arrived.size();
    EXPECT_TRUE(run_until([&] { return passive->arrived.size() > before; }));
    return {here, passive->arrived.at(before)};
  }

  static bool put(const DataChannel& channel, std::string_view message, bool is_text = false) {
    return AssociationPair::put(channel, message, is_text);
  }

  /// Everything that waits in a channel, one word for each event.
  static std::vector<std::string> read_all(DataChannel channel) {
    std::vector<std::string> seen;
    // Three layers: no value means that nothing waits, a value without content means the end, and
    // otherwise there is an event. Messages are taken out, so each is told once.
    while (auto event = channel.try_take()) {
      if (!*event) {
        seen.emplace_back("end");
        break;
      }
      if (std::holds_alternative<ChannelOpened>(**event)) seen.emplace_back("opened");
      if (const auto* message = std::get_if<ChannelMessage>(&**event)) {
        seen.push_back((message->is_text ? "text:" : "binary:") + std::string(as_text(message->bytes)));
      }
      if (const auto* closed = std::get_if<ChannelClosed>(&**event))
        seen.emplace_back(closed->failed ? "failed" : "closed");
    }
    return seen;
  }

  /// Sends all that a channel takes for a while, and gives the number of bytes that arrived.
  std::size_t fill(const DataChannel& here, const DataChannel& there, Duration time) {
    const std::string block(8192, 'f');
    std::size_t blocks = 0;
    // The condition does the work and never holds, so this runs for the whole time; sending again
    // at each step keeps the channel supplied.
    run_until(
        [&] {
          while (put(here, block)) continue;
          blocks += read_all(there).size();
          return false;
        },
        time);
    return blocks * block.size();
  }

  test::TestClock clock;
  std::optional<AssociationPair> pair;
  AssociationPair::End* active = nullptr;
  AssociationPair::End* passive = nullptr;
};

TEST_F(SctpTest, OpensChannelsFromBothSidesAndKeepsEventsInOrder) {
  make();
  DataChannel early = active->association.create_channel({.label = "early"});
  EXPECT_TRUE(put(early, "before the connection"));
  connect();
  const DataChannel back = passive->association.create_channel({.label = "back", .protocol = "p"});
  ASSERT_TRUE(run_until([&] { return active->arrived.size() == 1 && passive->arrived.size() == 1; }));
  EXPECT_EQ(passive->arrived[0].settings().label, "early");
  EXPECT_EQ(active->arrived[0].settings().label, "back");
  EXPECT_EQ(active->arrived[0].settings().protocol, "p");

  put(early, "");
  put(early, "", true);
  put(early, "word", true);
  put(active->arrived[0], "answer");
  run_for(100ms);
  EXPECT_THAT(read_all(passive->arrived[0]),
              ElementsAre("opened", "binary:before the connection", "binary:", "text:", "text:word"));
  EXPECT_THAT(read_all(back), ElementsAre("opened", "binary:answer"));
  EXPECT_THAT(read_all(early), ElementsAre("opened"));
}

TEST_F(SctpTest, TellsTheSettingsOfAnAnnouncedChannel) {
  make();
  connect();
  // Zero retransmits must stay distinct from no limit, and a lifetime of 70,000 needs more than 16
  // bits.
  for (const ChannelSettings& wanted :
       {ChannelSettings{.label = "plain"}, ChannelSettings{.label = "u", .ordered = false, .max_retransmits = 0},
        ChannelSettings{.label = "é", .max_packet_lifetime = 70'000, .protocol = "x", .priority = 1024}}) {
    SCOPED_TRACE(wanted.label);
    const ChannelSettings seen = open(wanted).second.settings();
    EXPECT_EQ(seen.label, wanted.label);
    EXPECT_EQ(seen.ordered, wanted.ordered);
    EXPECT_EQ(seen.max_packet_lifetime, wanted.max_packet_lifetime);
    EXPECT_EQ(seen.max_retransmits, wanted.max_retransmits);
    EXPECT_EQ(seen.protocol, wanted.protocol);
    EXPECT_EQ(seen.priority, wanted.priority);
    EXPECT_FALSE(seen.negotiated);
  }
  DataChannel here = active->association.create_channel({.label = "agreed", .negotiated = 40});
  DataChannel there = passive->association.create_channel({.label = "agreed", .negotiated = 40});
  run_for(100ms);
  put(here, "x");
  run_for(100ms);
  EXPECT_THAT(read_all(there), ElementsAre("opened", "binary:x"));
}

TEST_F(SctpTest, KnowsWhichMessagesHaveArrived) {
  make({.dropped = 0.1, .doubled = 0.05, .delay = 10ms, .jitter = 10ms});
  connect();
  struct Way {
    DataChannel here, there;
    std::size_t sent = 0, seen = 0;
  };
  std::vector<Way> ways;
  for (const bool ordered : {true, true, false}) {
    auto [here, there] = open({.label = "messages", .ordered = ordered});
    read_all(there);
    ways.push_back({here, there});
  }
  // Twenty tries for each channel, counted only if accepted. Sizes grow from 0 and wrap: message
  // 10 has 9,970 % 9,000 = 970 bytes.
  for (std::size_t i = 0; i < 60; ++i) ways[i % 3].sent += put(ways[i % 3].here, std::string(i * 997 % 9'000, 'x'));
  EXPECT_TRUE(run_until([&] {
    for (Way& way : ways) {
      // Read before the comparison: a message can count as arrived while it still waits for its
      // reader, and would then look like a count that ran ahead.
      way.seen += read_all(way.there).size();
      EXPECT_LE(way.here.arrived(), way.seen);
    }
    return std::ranges::all_of(ways, [](const Way& way) { return way.here.arrived() == way.sent; });
  }));
}

TEST_F(SctpTest, CarriesEverySizeWholeOverABadLink) {
  make({.dropped = 0.05, .doubled = 0.05, .delay = 10ms, .jitter = 10ms});
  connect();
  auto [here, there] = open({.label = "sizes"});
  read_all(there);
  std::vector<std::string> sent;
  // All eight fit in the outbox though no time passes: 142,663 bytes and 8 * 64 of overhead stay
  // below 262,144.
  for (const std::size_t size : {1UL, 1'131UL, 1'132UL, 1'133UL, 8'192UL, 65'535UL, 65'536UL, 3UL}) {
    std::string message(size, ' ');
    // The content depends on place and size, which helps to show swapped pieces; the message of 3
    // bytes is 3, 34, 65.
    for (std::size_t i = 0; i < size; ++i) message[i] = static_cast<char>(i * 31 + size);
    ASSERT_TRUE(put(here, message));
    sent.push_back("binary:" + message);
  }
  std::vector<std::string> received;
  EXPECT_TRUE(run_until([&] {
    std::ranges::move(read_all(there), std::back_inserter(received));
    return received.size() >= sent.size();
  }));
  EXPECT_TRUE(received == sent);
  EXPECT_LE(active->longest_packet, SctpSocket::longest_packet);
  // Large messages have to fill their packets, to within 7 bytes of the limit.
  EXPECT_GT(active->longest_packet, SctpSocket::longest_packet - 8);
}

TEST_F(SctpTest, ClosesOneChannelAfterItsLastMessageAndReusesTheStream) {
  make({.delay = 5ms});
  connect();
  for (int round = 0; round < 200; ++round) {
    auto [here, there] = open({.label = "short"});
    put(here, "last");
    {
      // The only handle of this side moves into a scope and ends with it, which closes the
      // channel; the message put before has still to arrive.
      const DataChannel dropped = std::move(here);
    }
    std::vector<std::string> seen;
    ASSERT_TRUE(run_until([&] {
      std::ranges::move(read_all(there), std::back_inserter(seen));
      return !seen.empty() && seen.back() == "end";
    })) << round;
    EXPECT_THAT(seen, ElementsAre("opened", "binary:last", "closed", "end"));
    EXPECT_FALSE(put(there, "too late"));
    passive->arrived.clear();
  }
}

TEST_F(SctpTest, AnAbortIsSeenAtOnceAndALossIsTold) {
  make({.delay = 5ms});
  connect();
  auto [here, there] = open({.label = "c"});
  put(there, "unread");
  run_for(50ms);
  active->association.close(clock.now());
  // One delay of 5 ms and a little more: the other side must know after a single packet's way,
  // without waiting for a timer.
  run_for(6ms);
  EXPECT_EQ(passive->count<SctpClosed>(), 1U);
  EXPECT_THAT(read_all(there), ElementsAre("opened", "closed", "end"));
  EXPECT_THAT(read_all(here), ElementsAre("opened", "binary:unread", "closed", "end"));
  EXPECT_FALSE(put(here, "x"));
  EXPECT_THAT(read_all(active->association.create_channel({.label = "late"})), ElementsAre("failed", "end"));

  make();
  connect();
  auto [lost, other] = open({.label = "c"});
  active->association.fail(clock.now());
  EXPECT_THAT(read_all(lost), ElementsAre("opened", "failed", "end"));
}

TEST_F(SctpTest, RestsBetweenRareMessages) {
  make();
  connect();
  const auto [here, there] = open({.label = "signs of life"});
  run_for(1s);
  int wakes = 0;
  for (int second = 0; second < 10; ++second) {
    put(here, "still here");
    active->association.on_deadline(clock.now());  // as it called for
    const Instant end = clock.now() + 1s;
    // Goes from deadline to deadline, not in the steps of run_until(), which call the timers at
    // least every 10 ms and would hide how often the associations ask to be woken. Both sides must
    // have a deadline here.
    while (clock.now() < end) {
      pair->pump(*active, *passive);
      pair->pump(*passive, *active);
      clock.move_to(std::min({end, *active->association.deadline(), *passive->association.deadline()}));
      for (AssociationPair::End* side : {active, passive}) {
        if (side->association.deadline() > clock.now()) continue;
        side->association.on_deadline(clock.now());
        ++wakes;
      }
    }
  }
  EXPECT_EQ(read_all(there).size(), 11u);
  // Ten seconds, two sides and an average of 20 wakes a second: fewer than 400 together.
  EXPECT_LT(wakes, 10 * 2 * 20);
}

TEST_F(SctpTest, GoesOnSoonAfterALongCut) {
  make({.delay = 20ms});
  connect();
  auto [here, there] = open({.label = "c"});
  read_all(there);
  for (const Duration cut : {4s, 8s, 28s}) {
    active->to_peer.is_cut = passive->to_peer.is_cut = true;
    put(here, "through");
    run_for(cut);
    active->to_peer.is_cut = passive->to_peer.is_cut = false;
    // The bound is the same after each cut. Repeats that doubled from one second would come at 1,
    // 3, 7, 15 and 31 s; the last is 3 s after the cut of 28 s ends, too late.
    EXPECT_TRUE(run_until([&] { return !read_all(there).empty(); }, 2'100ms));
  }
}

TEST_F(SctpTest, RepeatsALostMessageSoonEvenAfterALostGreeting) {
  // One early packet is lost in each direction while connecting. What this costs must not linger
  // as a long repeat time: the later loss has to be mended within 500 ms.
  for (const std::size_t lost_greeting : {0, 1}) {
    make({.delay = 1ms});
    active->to_peer.dropped_number = passive->to_peer.dropped_number = lost_greeting;
    connect();
    auto [here, there] = open({.label = "c"});
    run_for(100ms);
    read_all(there);
    active->to_peer.dropped_number = active->to_peer.sent() + 1;
    put(here, "x");
    EXPECT_TRUE(run_until([&] { return !read_all(there).empty(); }, 500ms)) << lost_greeting;
  }
}

struct Line {
  double speed;  // bytes a second
  Duration delay;
  // At 125 kB/s, 13 ms carry only 1,625 bytes, so the slowest line below sets a bound of its own.
  Duration longest_wait = 13ms;  // of a keystroke, usually
};

TEST_F(SctpTest, AFileTransferFillsTheLineButDelaysNoKeystroke) {
  for (const Line& line :
       {Line{.speed = 125e3, .delay = 10ms, .longest_wait = 100ms}, Line{.speed = 2e6, .delay = 10ms},
        Line{.speed = 12e6, .delay = 2ms}, Line{.speed = 12e6, .delay = 25ms}, Line{.speed = 50e6, .delay = 1ms}}) {
    SCOPED_TRACE(fmt::format("{} MB/s, {} ms", line.speed / 1e6, line.delay / 1ms));
    // The link's queue holds half a second, so a sender that filled it would make keystrokes wait
    // about that long.
    make({.delay = line.delay, .speed = line.speed, .queue = 500ms});
    connect();
    auto [file, file_there] = open({.label = "files"});
    auto [keys, keys_there] = open({.label = "control"});
    read_all(keys_there);
    const std::string block(8192, 'f');
    std::size_t blocks = 0;
    // Serves as a condition that never holds: at each step it refills the file channel and counts
    // the blocks that arrived.
    const auto transfer = [&] {
      while (put(file, block)) {
      }
      blocks += read_all(file_there).size();
      return false;
    };
    run_until(transfer, 1s);

    blocks = 0;
    std::vector<Duration> waits;
    const Instant start = clock.now();
    while (clock.now() - start < 2s) {
      run_until(transfer, 31ms);
      put(keys, "k");
      const Instant pressed = clock.now();
      // transfer() gives false, so the right side is looked at each time, and the file goes on
      // while the key is on its way.
      ASSERT_TRUE(run_until([&] { return transfer() || !read_all(keys_there).empty(); }));
      waits.push_back(clock.now() - pressed - line.delay);
    }
    std::ranges::sort(waits);
    EXPECT_LE(waits[waits.size() / 2], line.longest_wait);
    // Four fifths of what two seconds carry: 3.2 MB, or 391 blocks, on the line of 2 MB/s.
    EXPECT_GE(static_cast<double>(blocks * block.size()), 0.8 * 2 * line.speed);
  }
}

TEST_F(SctpTest, AFileTransferFillsALineThatWavers) {
  for (const Duration delay : {10ms, 50ms}) {
    SCOPED_TRACE(delay / 1ms);
    make({.delay = delay, .waver = 20ms, .speed = 12.5e6, .queue = 500ms});
    connect();
    const auto [file, file_there] = open({.label = "files"});
    fill(file, file_there, 1s);
    EXPECT_GE(fill(file, file_there, 5s), 5 * 9'000'000U);
  }
}

TEST_F(SctpTest, AFileTransferFillsALongLineForMinutes) {
  make({.delay = 100ms, .speed = 5e6, .queue = 500ms});
  connect();
  const auto [file, file_there] = open({.label = "files"});
  // With 100 ms each way, 5 MB/s keep about 1 MB in flight. The measured 10 s come after another
  // 100, so a rate that decays slowly is caught.
  fill(file, file_there, 100s);
  EXPECT_GE(fill(file, file_there, 10s), 10 * 4'000'000U);
}

TEST_F(SctpTest, AFileTransferDelaysNoKeystrokeOnceANeighbourLeavesTheLine) {
  make({.delay = 50ms, .speed = 625e3, .queue = 500ms});
  connect();
  const auto [file, file_there] = open({.label = "files"});
  const auto [keys, keys_there] = open({.label = "control"});
  for (int i = 0; i < 1000; ++i) {
    // For 10 s the queue is kept filled, so the sender sees a delay that is too long. Once the
    // neighbour is gone, it has 30 s to find the shorter one.
    active->to_peer.fill_queue(clock.now(), 300ms);
    fill(file, file_there, 10ms);
  }
  fill(file, file_there, 30s);
  read_all(keys_there);
  put(keys, "k");
  // 50 ms are the way itself and 60 ms all that may wait in front: 37,500 bytes at this speed.
  fill(file, file_there, 50ms + 60ms);
  EXPECT_THAT(read_all(keys_there), ElementsAre("binary:k"));
}

TEST_F(SctpTest, TellsHowMuchWaitsAndLetsASlowJobStayBehind) {
  make({.delay = 5ms, .speed = 1e5, .queue = 500ms});
  connect();
  auto [here, there] = open({.label = "c"});
  constexpr std::size_t most_ahead = 16'000;
  const std::string block(8'000, 'b');
  std::size_t sent = 0;
  std::size_t longest = 0;
  run_until(
      [&] {
        // By the rule of Outbox::reserve() the first block finds 0 bytes charged and the second
        // 8,064; the third finds 16,128, more than 16,000, and is refused. So 16,000 bytes wait.
        while (auto room = here.room(block.size(), most_ahead).try_take()) {
          std::move(*room).send(Bytes(block.begin(), block.end()));
          ++sent;
        }
        longest = std::max(longest, here.waiting_bytes());
        return false;
      },
      3s);
  EXPECT_GT(sent * block.size(), 200'000U);
  EXPECT_LE(longest, most_ahead + block.size());
  EXPECT_GT(longest, most_ahead / 2);
  EXPECT_TRUE(put(here, std::string(60'000, 'x'))) << "others still have room";
  run_for(3s);
  EXPECT_EQ(here.waiting_bytes(), 0U);
}

TEST_F(SctpTest, HoldsBackASenderWhoseReaderIsLate) {
  make();
  connect();
  auto [here, there] = open({.label = "c"});
  const std::string block(60'000, 'b');
  std::size_t sent = 0;
  for (int round = 0; round < 40; ++round) {
    while (put(here, block)) ++sent;
    run_for(20ms);
  }
  // Nobody reads, so the sender must be stopped by the room left at the receiver, after more than
  // 1 MB but before 8 MB.
  EXPECT_LT(sent * block.size(), 8'000'000U);
  EXPECT_GT(sent * block.size(), 1'000'000U);
  std::size_t received = 0;
  const auto read = [&] {
    for (const auto& event : read_all(there)) received += event.starts_with("binary:");
    return received == sent;
  };
  EXPECT_TRUE(run_until(read));

  // What has arrived outlives the connection.
  for (int i = 0; i < 30; ++i) {
    sent += put(here, block);
    run_for(20ms);
  }
  passive->association.close(clock.now());
  // No time passes after the close, so a block that had not reached the reader's side by then
  // would be missing.
  EXPECT_TRUE(read());
}

TEST_F(SctpTest, AReaderThatSleepsLosesItsChannelAndStopsNoOther) {
  make();
  connect();
  auto [asleep, asleep_there] = open({.label = "asleep"});
  auto [awake, awake_there] = open({.label = "awake"});
  read_all(awake_there);
  const std::string block(60'000, 'b');
  int answers = 0;
  for (int round = 0; round < 200; ++round) {
    while (put(asleep, block)) {
    }
    put(awake, "k");
    run_for(20ms);
    answers += static_cast<int>(read_all(awake_there).size());
  }
  EXPECT_EQ(answers, 200);
  EXPECT_EQ(read_all(asleep_there).back(), "end");
  EXPECT_THAT(read_all(asleep), ElementsAre("opened", "closed", "end"));
  EXPECT_EQ(passive->count<SctpClosed>(), 0U);
}

/// What random use does to channels that are opened, used and dropped on both sides at once.
TEST_F(SctpTest, EveryCloseArrivesWhateverIsLost) {
  for (std::uint32_t seed = 0; seed < 60; ++seed) {
    SCOPED_TRACE(seed);
    // The seeds run through losses of 0 to 5 %, and the same seed drives the steps, so a failure
    // can be repeated.
    make({.dropped = 0.01 * (seed % 6), .delay = 10ms, .jitter = 2ms}, seed);
    connect();
    std::mt19937 random(seed);
    std::vector<DataChannel> channels[2];
    AssociationPair::End* const ends[] = {active, passive};
    const auto take_arrived = [&] {
      for (int side : {0, 1}) {
        std::ranges::move(ends[side]->arrived, std::back_inserter(channels[side]));
        ends[side]->arrived.clear();
      }
    };
    for (int step = 0; step < 600; ++step) {
      const int side = random() % 2;
      auto& own = channels[side];
      // About 20 % of the steps open a channel, 16 % drop some of the oldest and 32 % send; the
      // rest let time pass, as do steps that find no channel to send on.
      if (random() % 5 == 0) {
        own.push_back(ends[side]->association.create_channel({}));
      } else if (random() % 5 == 0) {
        own.erase(own.begin(), own.begin() + std::min<std::ptrdiff_t>(std::ssize(own), random() % 6));
      } else if (!own.empty() && random() % 2 == 0) {
        put(own[random() % own.size()], std::string(random() % 3000 + 1, 'x'));
      } else {
        run_for(std::chrono::milliseconds(random() % 50));
        take_arrived();
      }
    }
    // Lets announcements on their way arrive, so that no handle stays behind in `arrived` and the
    // clear() below lets go of the channels of side 0.
    run_for(5s);
    take_arrived();
    channels[0].clear();
    const auto has_closed = [](const DataChannel& channel) {
      // Each look asks the earlier channels again, so a channel must go on telling its end after
      // it has been read.
      const auto seen = read_all(channel);
      return !seen.empty() && seen.back() == "end";
    };
    EXPECT_TRUE(run_until([&] { return std::ranges::all_of(channels[1], has_closed); }, 10s));
    EXPECT_EQ(active->count<SctpClosed>() + passive->count<SctpClosed>(), 0U);
  }
}

TEST(SctpAssociation, AnOversizedMessageEndsAChannelThatThePeerDoesNotKnowYet) {
  HostilePeer test;
  const DataChannel busy = test.association.create_channel({});
  AssociationPair::put(busy, std::string(60'000, 'x'));
  test.is_deaf = true;
  test.exchange();
  DataChannel unknown = test.association.create_channel({});  // waits until the peer has heard the first message
  for (int i = 0; i < 10; ++i) test.send(2, 3 * DataChannel::longest_message);
  test.pass(1s);
  test.is_deaf = false;
  test.pass(3s);
  EXPECT_TRUE(std::holds_alternative<ChannelOpened>(**unknown.try_take()));
  EXPECT_TRUE(std::get<ChannelClosed>(**unknown.try_take()).failed);
  EXPECT_TRUE(test.peer.is_idle());
}

TEST(SctpAssociation, AChannelClosesThoughThePeerKeepsItsSideOpen) {
  HostilePeer test;
  const auto channel = std::make_shared<Channel>(ChannelSettings{}, test.association.doorbell());
  test.association.open(channel);
  test.pass(1s);
  channel->request_close();
  test.pass(2s);
  // The peer is not told to reset its side. The association still waits for it after 2 s, and has
  // given up after 5.
  EXPECT_FALSE(channel->has_ended.get());
  test.pass(3s);
  EXPECT_TRUE(channel->has_ended.get());
}

}  // namespace
}  // namespace zelto::rtc
