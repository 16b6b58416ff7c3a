/*
 * Checks RTP reading and writing against each other and against datagrams spelled out in hex. A
 * round trip covers the header fields and one extension; tables then go through extension blocks
 * and through datagrams that must be refused.
 */
#include "rtc/rtp/packet.hpp"

#include <gtest/gtest.h>

#include "base/encoding.hpp"

namespace zelto::rtc {
namespace {

Bytes bytes(std::string text) {
  std::erase(text, ' ');
  return from_hex(text).value();
}

TEST(RtpPacket, is_read_as_it_was_written) {
  // The number is the largest there is, and timestamp and SSRC have their top bit set, so a lost
  // carry or a signed slip would show.
  RtpHeader header{true, 102, 65'535, 4'000'000'000, 0xdeadbeef};
  const Bytes payload = bytes("65 88 00");
  Bytes datagram;
  write_rtp(header, extension_block(3, as_bytes("video")), payload, datagram);
  const auto packet = RtpView::parse(datagram);
  ASSERT_TRUE(packet);
  EXPECT_TRUE(packet->marker);
  EXPECT_EQ(packet->payload_type, 102);
  EXPECT_EQ(packet->sequence, 65'535);
  EXPECT_EQ(packet->timestamp, 4'000'000'000);
  EXPECT_EQ(packet->ssrc, 0xdeadbeef);
  EXPECT_EQ(as_text(packet->extension(3)), "video");
  EXPECT_TRUE(packet->extension(1).empty());
  EXPECT_TRUE(std::ranges::equal(packet->payload, payload));
}

TEST(RtpPacket, header_extensions_come_in_two_forms) {
  // 0x90 is version 2 with the extension bit and no contributing sources; 0x66 is payload type 102
  // without the marker.
  const std::string header = "90 66 0001 00000002 00000003 ";
  // In the cut case 0x23 promises four bytes where one is left: the element before it must still
  // be found.
  const struct {
    const char* name;
    std::string extensions;
    std::string first;
    std::string second;
  } cases[] = {
      {"short", "bede 0002 10aa 00 21bbcc 0000", "aa", "bbcc"},
      {"long", "1000 0003 0101aa 00 0202bbcc 00000000", "aa", "bbcc"},
      {"long with an empty value", "1000 0001 0100 0000", "", ""},
      {"short, ended by the reserved number", "bede 0002 10aa f0 21bbcc 0000", "aa", ""},
      {"short, the last one cut", "bede 0001 10aa 23bb", "aa", ""},
      {"of an unknown form", "abcd 0001 10aa 0000", "", ""},
  };
  for (const auto& [name, extensions, first, second] : cases) {
    // The `ff` behind the block must come out as payload even where the walk through the
    // extensions stops early.
    const Bytes datagram = bytes(header + extensions + "ff");
    const auto packet = RtpView::parse(datagram);
    ASSERT_TRUE(packet) << name;
    EXPECT_EQ(to_hex(packet->extension(1)), first) << name;
    EXPECT_EQ(to_hex(packet->extension(2)), second) << name;
    EXPECT_EQ(to_hex(packet->payload), "ff") << name;
  }
}

TEST(RtpPacket, malformed_datagrams_are_refused) {
  const struct {
    const char* name;
    const char* datagram;
  } cases[] = {
      {"empty", ""},
      {"cut header", "8066 0001 00000002 000000"},
      {"another version", "4066 0001 00000002 00000003"},
      {"cut contributing sources", "8266 0001 00000002 00000003 00000004"},
      {"cut extensions", "9066 0001 00000002 00000003 bede 0002 00000000"},
      {"more padding than payload", "a066 0001 00000002 00000003 ff03"},
      {"padding of no length", "a066 0001 00000002 00000003 ff00"},
  };
  for (const auto& [name, datagram] : cases) EXPECT_FALSE(RtpView::parse(bytes(datagram))) << name;

  // 0xa1 announces padding and one contributing source. The last byte, 2, covers itself and the
  // zero before it. The bytes need a variable because the payload is a view into them.
  const Bytes padded = bytes("a166 0001 00000002 00000003 00000004 ffff 0002");
  EXPECT_EQ(to_hex(RtpView::parse(padded)->payload), "ffff");
}

}  // namespace
}  // namespace zelto::rtc
