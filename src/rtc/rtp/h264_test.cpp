/*
 * Sends made-up pictures through the payloader and the depacketizer and expects the same bytes
 * back, then tests each side alone with payloads in hex. The helpers write start codes in the
 * four-byte form that the depacketizer puts out, so that whole pictures can be compared.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/encoding.hpp"
#include "rtc/rtp/h264_depacketizer.hpp"
#include "rtc/rtp/h264_payloader.hpp"

namespace zelto::rtc {
namespace {

using namespace std::chrono_literals;

/// A NAL unit of that size with contents that never look like a start code.
Bytes unit(std::uint8_t first, std::size_t size, std::uint32_t seed = 1) {
  // Values run from 1 to 255. Without zeros at the end, the payloader has nothing to trim and the
  // unit comes back at full length.
  std::minstd_rand random(seed);
  Bytes bytes{first};
  while (bytes.size() < size) bytes.push_back(static_cast<std::uint8_t>(random() % 255 + 1));
  return bytes;
}

Bytes access_unit(std::initializer_list<Bytes> units) {
  Bytes bytes;
  for (const Bytes& unit : units) ByteWriter(bytes).u32(1).bytes(unit);
  return bytes;
}

/// What the packets become again; nothing when the depacketizer refuses one.
std::optional<Bytes> put_together(const std::vector<RtpPacket>& packets) {
  H264Depacketizer depacketizer;
  for (const RtpPacket& packet : packets) {
    if (!depacketizer.push(packet.payload)) return std::nullopt;
  }
  const SecretBytes whole = depacketizer.take();
  return Bytes(whole.begin(), whole.end());
}

TEST(H264, pictures_of_all_sizes_survive_their_way) {
  const Bytes sps = unit(0x67, 20);
  const Bytes pps = unit(0x68, 4);
  std::vector<Bytes> pictures;
  // The sizes lie around the limits: 2 is the least that travels, 1200 the most that fits one
  // packet. 2397 is one header byte and two full parts of 1198, and 2398 needs a third fragment.
  for (const std::size_t size : {2, 3, 1199, 1200, 1201, 1202, 2397, 2398, 2399, 100'000}) {
    pictures.push_back(access_unit({unit(0x41, size)}));
    // With the two small sizes all three units share one aggregate; from 1199 on, the picture unit
    // no longer fits beside the others.
    pictures.push_back(access_unit({sps, pps, unit(0x65, size)}));
    // Different seeds make units of equal size differ, so that a swap or a repetition would show.
    pictures.push_back(access_unit({unit(0x41, size, 2), unit(0x41, size, 3), unit(0x01, 50)}));
  }
  H264Payloader payloader;
  for (const Bytes& picture : pictures) {
    const auto packets = payloader.packetize(picture, 102, 16ms);
    ASSERT_FALSE(packets.empty());
    for (const RtpPacket& packet : packets) {
      EXPECT_LE(packet.payload.size(), H264Payloader::max_payload);
      EXPECT_GE(packet.payload.size(), 2u);
      EXPECT_EQ(packet.payload_type, 102);
      // Comparing addresses finds the last packet even when others have equal contents.
      EXPECT_EQ(packet.marker, &packet == &packets.back());
    }
    EXPECT_EQ(put_together(packets), picture) << picture.size();
  }
}

TEST(H264, all_forms_of_start_codes_are_understood) {
  const struct {
    const char* name;
    const char* picture;
    const char* expected;
  } cases[] = {
      {"short start codes", "000001 6742 000001 6588", "00000001 6742 00000001 6588"},
      {"zeros behind a unit", "00000001 6742 000000000001 6588 0000", "00000001 6742 00000001 6588"},
      {"an empty unit", "00000001 00000001 6588", "00000001 6588"},
      {"the end mark of a sequence", "00000001 6588 00000001 0a", "00000001 6588"},
      {"a unit that would pass for a packet", "00000001 7c85 00000001 6588", "00000001 6588"},
      {"nothing but a start code", "000001", ""},
  };
  const auto bytes = [](std::string text) {
    std::erase(text, ' ');
    return from_hex(text).value();
  };
  for (const auto& [name, picture, expected] : cases) {
    H264Payloader payloader;
    EXPECT_EQ(put_together(payloader.packetize(bytes(picture), 102, 1ms)), bytes(expected)) << name;
  }
}

TEST(H264, the_clock_of_a_track_never_drifts) {
  // The start lies 296 ticks before the clock wraps, so 2,970 ticks lead to 2674.
  H264Payloader payloader(4'294'967'000);
  const Bytes picture = access_unit({unit(0x41, 10)});
  // The duration given here shows only in the next timestamp, because a picture carries the time
  // before it.
  const auto time = [&](Duration duration) { return payloader.packetize(picture, 102, duration)[0].timestamp; };
  EXPECT_EQ(time(33ms), 4'294'967'000u);
  EXPECT_EQ(time(0ms), 2674u);  // 2,970 ticks later, past the end of the clock
  payloader.advance(1s);
  EXPECT_EQ(time(0ms), 92'674u);
  // Each step is cut to 16,666,666 ns, so the sum is 40 ns short of a second; hence the tolerance
  // of one tick. Rounding each step down to 1,499 ticks instead would lose 60.
  for (int i = 0; i < 60; ++i) payloader.advance(1'000'000'000ns / 60);
  EXPECT_NEAR(time(0ms), 182'674u, 1);
}

TEST(H264Depacketizer, shows_nothing_before_a_fragmented_unit_is_whole) {
  H264Depacketizer depacketizer;
  const auto push = [&](std::string_view payload) { return depacketizer.push(from_hex(payload).value()); };
  EXPECT_TRUE(push("6742"));
  // In the second byte, 80 marks the start, 40 the end, and the low five bits hold the type 5.
  // With the importance from 7c the unit begins with 65.
  EXPECT_TRUE(push("7c85aabb"));  // starts
  EXPECT_TRUE(push("7c05cc"));
  EXPECT_EQ(to_hex(depacketizer.finished()), "000000016742");
  EXPECT_TRUE(push("7c45dd"));  // ends
  EXPECT_EQ(to_hex(depacketizer.finished()),
            "00000001674200000001"
            "65aabbccdd");
  EXPECT_TRUE(push("7c85aabb"));
  // The second unit is still open here, so only the first two come out.
  EXPECT_EQ(to_hex(depacketizer.take()),
            "00000001674200000001"
            "65aabbccdd");
  // `take` dropped the open unit as well, so this fragment has nothing to continue.
  EXPECT_FALSE(push("7c05cc"));  // its start went with the rest
  EXPECT_TRUE(depacketizer.finished().empty());
}

TEST(H264Depacketizer, refuses_what_is_no_payload) {
  const struct {
    const char* name;
    const char* payload;
  } cases[] = {
      {"nothing", ""},
      {"a kind without a number", "6000"},
      {"several times at once", "79000000"},
      {"an aggregate of nothing", "78"},
      {"an aggregate whose last unit is cut", "780002674200036588"},
      {"an aggregate with an empty unit", "78000267420000"},
      {"half a size",
       "7800026742"
       "00"},
      {"a fragment without contents", "7c85"},
      {"a fragment of a unit that never started", "7c05cc"},
  };
  // A new depacketizer for each case keeps an earlier payload from opening a unit that a later
  // fragment could join.
  for (const auto& [name, payload] : cases) {
    EXPECT_FALSE(H264Depacketizer().push(from_hex(payload).value())) << name;
  }
}

TEST(H264Depacketizer, never_holds_more_than_a_picture_may) {
  H264Depacketizer depacketizer;
  const Bytes part = unit(0x41, 60'000);
  int parts = 0;
  while (depacketizer.push(part)) ++parts;
  // Each unit takes 60,000 bytes and 4 for its start code. 139 of them leave 48,052 bytes free,
  // too few for another.
  EXPECT_EQ(parts, H264Depacketizer::max_size / 60'004);
  EXPECT_EQ(depacketizer.finished().size(), static_cast<std::size_t>(parts) * 60'004);
}

}  // namespace
}  // namespace zelto::rtc
