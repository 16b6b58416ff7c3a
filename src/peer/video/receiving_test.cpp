/*
 * Feeds handmade packets to the two stages that turn RTP into H.264 units, each tested by itself.
 * The reorder buffer puts packets back into sequence and passes over a gap when time or room runs
 * out or a whole key frame waits behind it. The depacketizer joins payloads into pictures and,
 * after a loss, gives none until a key frame comes. Time is handed in as an argument, so no test
 * has to sleep.
 */
#include <gtest/gtest.h>

#include "peer/video/h264_depacketizer.hpp"
#include "peer/video/rtp_reorder_buffer.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

// A fixed point instead of a clock; the tests add to it to let time pass.
const Instant start{};

rtc::RtpPacket numbered(std::uint16_t sequence) {
  rtc::RtpPacket packet;
  packet.sequence = sequence;
  return packet;
}

// Stops at the first gap. What waits behind it stays in the buffer, so the next call shows just
// what has been released since.
std::vector<std::uint16_t> take_all(RtpReorderBuffer& buffer) {
  std::vector<std::uint16_t> numbers;
  while (const auto packet = buffer.take()) numbers.push_back(packet->sequence);
  return numbers;
}

TEST(RtpReorderBuffer, waits_for_a_missing_packet) {
  using Numbers = std::vector<std::uint16_t>;
  // A repair is counted when the packet comes for which the buffer is waiting. In the second case
  // that is 65'535 alone; 0 also comes late, but closes no gap at the front. Doubles and packets
  // older than the first one are dropped without being counted.
  const struct {
    Numbers arrivals;
    Numbers in_order;
    std::uint32_t repairs;
  } cases[] = {
      {{5, 7, 6}, {5, 6, 7}, 1},
      {{65'534, 1, 0, 65'535}, {65'534, 65'535, 0, 1}, 1},
      {{5, 6, 5, 7, 6}, {5, 6, 7}, 0},
      {{5, 4, 3}, {5}, 0},
      {{5, 7, 9, 6, 8}, {5, 6, 7, 8, 9}, 2},
  };
  for (const auto& [arrivals, in_order, repairs] : cases) {
    RtpReorderBuffer buffer(450ms);
    for (const std::uint16_t number : arrivals) buffer.push(start, numbered(number));
    EXPECT_EQ(take_all(buffer), in_order);
    EXPECT_EQ(buffer.repair_count(), repairs);
    EXPECT_EQ(buffer.flush_count(), 0u);
  }
}

TEST(RtpReorderBuffer, gives_a_packet_up_after_its_time) {
  RtpReorderBuffer buffer(450ms);
  // 1 can go out at once, while 3, 4 and 6 wait for 2. At 449ms its time of 450ms is not yet over.
  for (const std::uint16_t number : {1, 3, 6, 4}) buffer.push(start, numbered(number));
  buffer.flush_if_stale(start + 449ms);
  EXPECT_EQ(take_all(buffer), std::vector<std::uint16_t>({1}));
  buffer.push(start + 449ms, numbered(2));  // the wait for 5 begins
  buffer.flush_if_stale(start + 898ms);
  EXPECT_EQ(take_all(buffer), std::vector<std::uint16_t>({2, 3, 4}));
  // The wait for 5 began at 449ms and ends at 449 + 450 = 899ms. Then 6 is let go, and 5 comes too
  // late, even in the same millisecond.
  buffer.flush_if_stale(start + 899ms);
  buffer.push(start + 899ms, numbered(5));
  buffer.push(start + 899ms, numbered(7));
  EXPECT_EQ(take_all(buffer), std::vector<std::uint16_t>({6, 7}));
  EXPECT_EQ(buffer.flush_count(), 1u);
}

TEST(RtpReorderBuffer, holds_a_limited_number_of_packets) {
  RtpReorderBuffer buffer(450ms);
  buffer.push(start, numbered(0));
  // Number 1 is missing, so everything from 2 on is held, until the buffer is exactly full.
  for (std::uint16_t number = 2; number < 2 + RtpReorderBuffer::most_held; ++number) {
    buffer.push(start, numbered(number));
  }
  EXPECT_EQ(take_all(buffer).size(), 1u);
  // One more than there is room for: the buffer gives up the gaps and releases all it holds with
  // the new packet. It then goes on after 5000.
  buffer.push(start, numbered(5000));
  const auto released = take_all(buffer);
  EXPECT_EQ(released.size(), RtpReorderBuffer::most_held + 1);
  EXPECT_TRUE(std::ranges::is_sorted(released));
  buffer.push(start, numbered(5001));
  EXPECT_EQ(take_all(buffer), std::vector<std::uint16_t>({5001}));
}

TEST(RtpReorderBuffer, goes_on_with_a_whole_key_frame) {
  // The first is an aggregate with one unit of parameters, with which a key frame begins; the
  // second is a middle part of an IDR slice.
  const Bytes parameters{0x78, 0, 2, 0x67, 1}, part{0x7c, 0x05, 1};
  RtpReorderBuffer buffer(450ms);
  // All packets come at the same time, so a gap can be passed over here only because of the key
  // frame, not because a wait ran out.
  const auto push = [&](std::uint16_t number, std::uint32_t timestamp, const Bytes& payload, bool is_last = false) {
    rtc::RtpPacket packet = numbered(number);
    packet.timestamp = timestamp;
    packet.payload = payload;
    packet.marker = is_last;
    buffer.push(start, std::move(packet));
    return take_all(buffer);
  };
  using Numbers = std::vector<std::uint16_t>;
  EXPECT_EQ(push(1, 1, part), Numbers({1}));
  EXPECT_EQ(push(3, 2, part, true), Numbers()) << "no key frame";
  EXPECT_EQ(push(5, 4, parameters), Numbers());
  EXPECT_EQ(push(7, 4, part, true), Numbers()) << "one part is missing";
  EXPECT_EQ(push(8, 5, part, true), Numbers());
  // Completes the key frame of timestamp 4, packets 5 to 7. The buffer jumps to it at once, gives
  // up 2 and 4, drops the held 3, and lets 8 follow because it comes next.
  EXPECT_EQ(push(6, 4, part), Numbers({5, 6, 7, 8}));
  EXPECT_EQ(push(2, 2, part), Numbers()) << "too late";
  EXPECT_EQ(push(9, 6, part, true), Numbers({9}));
}

// The low five bits of a unit's first byte tell its kind, the two above them its importance: 0x65
// is kind 5 with importance 3, and 0x41 is kind 1 with importance 2.
constexpr std::uint8_t idr = 0x65;
constexpr std::uint8_t slice = 0x41;
constexpr std::uint8_t fragment = 0x7c;    // of a unit as important as `idr`
// In the second byte of a part, 0x80 marks the first one and 0x40 the last, with the kind of the
// whole unit in the low five bits.
constexpr std::uint8_t first_part = 0x85;  // of an IDR slice
constexpr std::uint8_t middle_part = 0x05;
constexpr std::uint8_t last_part = 0x45;

/// Packets in the order in which they are pushed.
class Pictures : public testing::Test {
protected:
  // Gives the finished picture in hexadecimal, or tells whether the packet was refused or just
  // completed nothing. The last packet of a picture moves the timestamp on, so the next push
  // begins a new one.
  std::string push(Bytes payload, bool is_last = false) {
    rtc::RtpPacket packet;
    packet.sequence = sequence_++;
    packet.timestamp = timestamp_;
    packet.marker = is_last;
    packet.payload = std::move(payload);
    if (is_last) timestamp_ += 3000;
    const auto result = depacketizer_.push(now_, packet);
    if (!result) return "invalid";
    return *result ? fmt::format("{:02x}", fmt::join(**result, "")) : "nothing";
  }

  // The third packet gets number 0, so the wrap must not pass for a loss. Tests change this number
  // to feign lost or old packets.
  std::uint16_t sequence_ = 65'534;
  std::uint32_t timestamp_ = 1;
  Instant now_{};
  H264Depacketizer depacketizer_;
};

TEST_F(Pictures, are_put_together_from_every_kind_of_packet) {
  EXPECT_EQ(push({slice, 1}, true), "nothing") << "no key frame yet";
  EXPECT_EQ(push({0x78, 0, 2, 0x67, 1, 0, 2, 0x68, 2}), "nothing");
  EXPECT_EQ(push({fragment, first_part, 3}), "nothing");
  EXPECT_EQ(push({fragment, middle_part, 4}), "nothing");
  // Each unit gets a start code of four bytes. The first byte of the slice, 0x65, is put together
  // from the importance in 0x7c and the kind in 0x85, and the bytes 3, 4 and 5 follow without
  // their part headers.
  EXPECT_EQ(push({fragment, last_part, 5}, true), "0000000167010000000168020000000165030405");
  EXPECT_EQ(push({slice, 6}, true), "000000014106");
  EXPECT_FALSE(depacketizer_.needs_key_frame());
}

TEST_F(Pictures, wait_for_a_key_frame_after_a_loss) {
  EXPECT_EQ(push({idr, 1}, true), "000000016501");
  push({fragment, first_part, 3});
  // Skips a number, which looks like a lost packet.
  ++sequence_;
  EXPECT_EQ(push({fragment, last_part, 5}, true), "nothing");
  EXPECT_TRUE(depacketizer_.needs_key_frame());
  EXPECT_EQ(push({slice, 6}, true), "nothing");
  EXPECT_EQ(push({idr, 7}, true), "000000016507");

  // Steps back to a number that was already passed. The push raises it by one and the line after
  // by one more, so the slice then follows without a gap.
  sequence_ -= 2;
  EXPECT_EQ(push({0xff}, true), "nothing") << "what came before does no harm";
  ++sequence_;
  EXPECT_EQ(push({slice, 8}, true), "000000014108");

  ++sequence_;
  EXPECT_EQ(push({fragment, middle_part, 9}), "nothing") << "the beginning is lost";
  // Whole in itself, but it belongs to the picture whose beginning was lost, so it cannot save
  // that.
  EXPECT_EQ(push({idr, 9}, true), "nothing");
  EXPECT_EQ(push({idr, 1}), "nothing");
  now_ += 2001ms;
  EXPECT_EQ(push({idr, 1}, true), "nothing") << "too late";
  EXPECT_EQ(push({idr, 1}, true), "000000016501");
}

TEST_F(Pictures, malformed_packets_lose_what_came_before) {
  Bytes too_long(65'508);
  too_long[0] = idr;
  // Each breaks one rule. In 0xe5 the top bit is set, the early end announces 3 bytes where 2
  // follow, and 0xc5 has both the mark of the first part and that of the last.
  const std::pair<const char*, Bytes> cases[] = {
      {"empty", {}},
      {"one byte", {idr}},
      {"too long", too_long},
      {"forbidden bit", {0xe5, 1}},
      {"unknown kind", {0x79, 1}},
      {"kind 0", {0x60, 1}},
      {"aggregate that ends early", {0x78, 0, 3, 0x67, 1}},
      {"aggregate without units", {0x78, 0}},
      {"aggregate of a packet", {0x78, 0, 2, 0x78, 1}},
      {"aggregate of kind 0", {0x78, 0, 2, 0x60, 1}},
      {"first and last part in one", {fragment, 0xc5, 1}},
      {"reserved bit of a part", {fragment, 0xa5, 1}},
      {"empty part", {fragment, first_part}},
      {"last packet within a unit", {fragment, first_part, 1}},
  };
  for (const auto& [name, payload] : cases) {
    // Shows at the same time that a key frame gets the depacketizer going again after the case
    // before.
    EXPECT_EQ(push({idr, 1}, true), "000000016501") << name;
    push({slice, 2});
    EXPECT_EQ(push(payload, true), "invalid") << name;
    EXPECT_EQ(push({slice, 3}, true), "nothing") << name;
  }
}

TEST_F(Pictures, parts_must_follow_each_other) {
  const std::pair<const char*, Bytes> cases[] = {
      {"another first part", {fragment, first_part, 1}},
      {"a part of another unit", {fragment, 0x01, 1}},
      {"a whole unit", {slice, 1}},
  };
  for (const auto& [name, payload] : cases) {
    push({fragment, first_part, 1});
    EXPECT_EQ(push(payload), "invalid") << name;
    // No packet here is marked as the last, so the timestamp has to be moved on by hand for the
    // next case to begin a new picture.
    timestamp_ += 3000;
  }
}

TEST_F(Pictures, have_a_largest_size) {
  Bytes part(60'000);
  part[0] = fragment;
  part[1] = first_part;
  // The limit is 8'388'608 bytes. 139 parts of 60'000 make 8'340'000 and are accepted; the 140th
  // goes beyond it.
  for (std::size_t total = part.size(); total <= 8'388'608; total += part.size()) {
    ASSERT_EQ(push(part), "nothing");
    // Only one part may be the first; a second one would be refused for that reason and not for
    // the size.
    part[1] = middle_part;
  }
  EXPECT_EQ(push(part), "invalid");
}

}  // namespace
}  // namespace zelto::peer
