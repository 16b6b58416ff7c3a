/*
 * Checks the RTCP writers and readers against each other: what a writer puts into a datagram has
 * to come back unchanged through RtcpReader and the matching read function. The first tests work
 * on single datagrams. The later ones hand arrivals to an ArrivalRecorder, let it write its
 * feedback and read that as the sender of the packets would, so they cover gaps, restarts of the
 * numbers and several reports in a row.
 */
#include "rtc/rtp/rtcp.hpp"

#include <gtest/gtest.h>

#include <random>

#include "base/encoding.hpp"
#include "rtc/rtp/arrival_feedback.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;

// The second next() must give nothing, whether the datagram ends there or goes on with bytes that
// do not parse.
RtcpPacket only_packet(const Bytes& datagram) {
  RtcpReader reader(datagram);
  const auto packet = reader.next();
  EXPECT_TRUE(packet);
  EXPECT_FALSE(reader.next());
  return packet.value_or(RtcpPacket{});
}

TEST(Rtcp, a_datagram_holds_several_reports) {
  const SenderInfo info{0x0102030405060708, 90'000, 12, 3456};
  // The loss count is signed, hence -3, and 0x10005 is number 5 after one full round.
  const ReportBlock block{7, 128, -3, 0x10005, 44, 0x03040506, 65'536};
  Bytes datagram;
  write_sender_report(datagram, 5, info);
  write_receiver_report(datagram, 6, std::array{block, block});
  write_source_name(datagram, 5, "name");

  RtcpReader reader(datagram);
  const auto sender = read_sender_report(reader.next().value());
  ASSERT_TRUE(sender);
  EXPECT_EQ(sender->ssrc, 5u);
  EXPECT_EQ(sender->info, info);
  EXPECT_EQ(read_report_blocks(reader.next().value()), (std::vector{block, block}));
  // The ssrc takes 4 bytes, the item's type and length 2 and "name" 4. Two zeros end the list and
  // fill it up from 10 to 12, a multiple of four.
  EXPECT_EQ(to_hex(reader.next().value().body), "0000000501046e616d650000");
  EXPECT_FALSE(reader.next());
}

TEST(Rtcp, a_nack_names_each_missing_packet_once) {
  // One entry names a packet and can mark the 16 that follow it. So 7 covers 8 and 23 while 24
  // needs a second entry, and 65,530 reaches just as far as 10, across the restart at 0.
  const std::vector<std::vector<std::uint16_t>> cases = {
      {7}, {7, 8, 23, 24}, {65'530, 65'535, 0, 10}, {1, 100, 200, 201}, {0, 16, 17, 33}};
  for (const auto& numbers : cases) {
    Bytes datagram;
    write_nack(datagram, 1, 2, numbers);
    const RtcpPacket packet = only_packet(datagram);
    EXPECT_EQ(read_media_source(packet), 2u);
    EXPECT_EQ(read_nack(packet), numbers);
  }
}

TEST(Rtcp, reading_ends_at_the_first_malformed_packet) {
  for (const char* const rest : {"81", "41cd0000", "81cd0002", "a1cd000100000000", "a1cd0001000000ff"}) {
    Bytes datagram;
    write_picture_loss(datagram, 1, 2);
    append(datagram, from_hex(rest).value());
    EXPECT_EQ(only_packet(datagram).format, rtcp_format::picture_loss) << rest;
  }
}

/// What a sender learns when these packets arrived, in this order.
std::map<std::uint16_t, std::optional<Duration>> feedback_on(
    const std::vector<std::pair<std::uint16_t, Duration>>& arrivals) {
  ArrivalRecorder recorder;
  for (const auto& [number, time] : arrivals) recorder.on_packet(Instant(time), number, 3);
  std::vector<Bytes> packets;
  recorder.write(1, packets);
  std::map<std::uint16_t, std::optional<Duration>> told;
  for (const Bytes& packet : packets) {
    EXPECT_LE(packet.size(), 1200u);
    const auto part = read_arrival_feedback(only_packet(packet));
    EXPECT_TRUE(part);
    for (const PacketArrival& arrival : part.value_or(std::vector<PacketArrival>{})) {
      // The insertion fails for a number that was told before, in the same packet or in another
      // one.
      EXPECT_TRUE(told.emplace(arrival.transport_sequence, arrival.time).second) << arrival.transport_sequence;
    }
  }
  return told;
}

TEST(ArrivalFeedback, tells_when_each_packet_arrived) {
  const struct {
    const char* name;
    std::vector<std::pair<std::uint16_t, Duration>> arrivals;
    // Lost numbers between the first and the last count too: 5 to 41 makes 37.
    std::size_t numbers;
  } cases[] = {
      {"one", {{5, 1s}}, 1},
      {"in order, past the last number", {{65'534, 1s}, {65'535, 1001ms}, {0, 1002ms}, {1, 1100ms}}, 4},
      {"out of order", {{5, 1s}, {7, 1010ms}, {6, 1020ms}}, 3},
      {"with gaps", {{5, 1s}, {9, 1001ms}, {40, 1002ms}, {41, 1003ms}}, 37},
      {"far apart in time", {{5, 1s}, {6, 20s}}, 2},
  };
  for (const auto& [name, arrivals, numbers] : cases) {
    const auto told = feedback_on(arrivals);
    EXPECT_EQ(told.size(), numbers) << name;
    for (const auto& [number, time] : arrivals) EXPECT_EQ(told.at(number), time) << name;
  }
}

TEST(ArrivalFeedback, holds_for_any_losses) {
  std::mt19937 random(1);
  for (const unsigned percent : {100, 70, 30, 5}) {
    std::vector<std::pair<std::uint16_t, Duration>> arrivals;
    Duration time = 1s;
    // The counter wraps from 65,535 to 0, so the loop passes 15,736 numbers.
    for (std::uint16_t number = 50'000; number != 200; ++number) {
      time += 250us * (random() % 400);
      if (random() % 100 < percent) arrivals.emplace_back(number, time);
    }
    const auto told = feedback_on(arrivals);
    for (const auto& [number, arrived] : arrivals) ASSERT_EQ(told.at(number), arrived);
    const auto is_there = [](const auto& entry) { return entry.second.has_value(); };
    // Together with the check above this shows that no lost packet is told as arrived.
    EXPECT_EQ(static_cast<std::size_t>(std::ranges::count_if(told, is_there)), arrivals.size());
  }
}

TEST(ArrivalFeedback, reports_losses_between_two_calls_and_late_packets) {
  ArrivalRecorder recorder;
  const auto told = [&] {
    std::vector<Bytes> packets;
    recorder.write(1, packets);
    return read_arrival_feedback(only_packet(packets.at(0))).value();
  };
  recorder.on_packet(Instant(1s), 10, 3);
  EXPECT_EQ(told().size(), 1u);
  recorder.on_packet(Instant(2s), 13, 3);
  const auto second = told();
  ASSERT_EQ(second.size(), 3u);
  // The second report goes on right behind 10, so 11 and 12 show up as lost before 13.
  EXPECT_EQ(second[0].transport_sequence, 11);
  EXPECT_FALSE(second[1].time);
  recorder.on_packet(Instant(3s), 12, 3);
  // 12 was already told as lost. Its late arrival is told all the same, at the front of the next
  // report.
  EXPECT_EQ(told().front().time, 3s);
}

}  // namespace
}  // namespace zelto::rtc
