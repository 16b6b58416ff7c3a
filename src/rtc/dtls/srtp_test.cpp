/*
 * Exercises media protection through two sessions whose keys mirror each other, so that what
 * `here` seals, `there` opens. The helpers leave room for the trailer and turn a refusal into
 * empty bytes, which the tests then look for. Both sessions remember the numbers they have
 * handled, so the order of calls within a test matters.
 */
#include "rtc/dtls/srtp.hpp"

#include <gmock/gmock.h>

#include <csignal>

#include "base/crypto.hpp"

namespace zelto::rtc {
namespace {

Bytes rtp_packet(std::uint16_t number, std::uint32_t stream = 7) {
  Bytes packet;
  ByteWriter(packet).u8(0x80).u8(102).u16(number).u32(1000).u32(stream).text("picture");
  return packet;
}

struct SrtpTest : testing::Test {
  SrtpTest() {
    fill_random({keys.sending.data(), keys.sending.size()});
    fill_random({keys.receiving.data(), keys.receiving.size()});
  }

  Bytes sealed(const Bytes& packet) {
    Bytes buffer = packet;
    buffer.resize(packet.size() + SrtpSession::trailer_room);
    const auto size = here.protect_rtp(buffer, packet.size());
    buffer.resize(size.value_or(0));
    return buffer;
  }

  Bytes opened(Bytes packet) {
    const auto size = there.unprotect_rtp(packet);
    packet.resize(size.value_or(0));
    return packet;
  }

  SrtpKeys keys;
  SrtpSession here{keys};
  SrtpSession there{SrtpKeys{.sending = keys.receiving, .receiving = keys.sending}};
};

TEST(SrtpOfAnApplication, LeavesItsSignalsAlone) {
  const auto before = std::signal(SIGPIPE, SIG_DFL);
  const SrtpSession session(SrtpKeys{});
  // `std::signal` returns the handler it replaces, so this call restores the old one and also
  // shows what stood while the session was made.
  EXPECT_EQ(std::signal(SIGPIPE, before), SIG_DFL);
}

TEST_F(SrtpTest, OpensEachAuthenticPacketOnce) {
  const Bytes first = sealed(rtp_packet(1));
  const Bytes second = sealed(rtp_packet(2));
  // The header takes 12 bytes and the text 7, so 19 bytes grow to 29 by the tag of 80 bits.
  EXPECT_EQ(first.size(), rtp_packet(1).size() + 10);
  Bytes forged = second;
  // Byte 14 lies behind the header, so number and stream still read as genuine. The forgery comes
  // first to show that it does not use up number 2.
  forged[14] ^= 1;
  EXPECT_TRUE(opened(forged).empty());
  EXPECT_EQ(opened(second), rtp_packet(2));
  EXPECT_TRUE(opened(second).empty());

  // A repaired packet may come a thousand packets late.
  Bytes last;
  for (std::uint16_t number = 3; number <= 1020; ++number) last = sealed(rtp_packet(number));
  EXPECT_EQ(opened(last), rtp_packet(1020));
  // Number 1 is now 1019 behind the newest, so the replay window must reach at least that far.
  EXPECT_EQ(opened(first), rtp_packet(1));
}

TEST_F(SrtpTest, NeverSealsOtherBytesUnderTheSameNumber) {
  ASSERT_FALSE(sealed(rtp_packet(1)).empty());
  EXPECT_TRUE(sealed(rtp_packet(1)).empty());
}

TEST_F(SrtpTest, CarriesReports) {
  Bytes report;
  ByteWriter(report).u8(0x80).u8(201).u16(1).u32(7);
  Bytes buffer = report;
  EXPECT_FALSE(here.protect_rtcp(buffer, report.size())) << "no room for the trailer";
  buffer.resize(report.size() + SrtpSession::trailer_room);
  const auto size = here.protect_rtcp(buffer, report.size());
  ASSERT_TRUE(size);
  buffer.resize(*size);
  const Bytes copy = buffer;
  const auto opened_size = there.unprotect_rtcp(buffer);
  ASSERT_TRUE(opened_size);
  buffer.resize(*opened_size);
  EXPECT_EQ(buffer, report);
  // Opening changed the buffer in place, so the replay needs the sealed copy.
  buffer = copy;
  EXPECT_FALSE(there.unprotect_rtcp(buffer));
}

TEST_F(SrtpTest, BoundsTheStreamsOfAPeer) {
  std::size_t accepted = 0;
  for (std::uint32_t stream = 1; stream <= 100; ++stream) accepted += !opened(sealed(rtp_packet(1, stream))).empty();
  EXPECT_EQ(accepted, 64U);
  // A stream that was accepted before the bound was reached goes on working.
  EXPECT_FALSE(opened(sealed(rtp_packet(2, 1))).empty());
}

}  // namespace
}  // namespace zelto::rtc
