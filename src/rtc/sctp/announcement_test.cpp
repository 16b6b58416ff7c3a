/*
 * Checks one announcement byte for byte, then cuts or changes it to see that reading refuses the
 * damaged forms. A second test compares crc32c with known results.
 */
#include "rtc/sctp/announcement.hpp"

#include <gmock/gmock.h>

#include "rtc/sctp/checksum.hpp"

namespace zelto::rtc {
namespace {

TEST(Announcement, RefusesWhatIsMalformed) {
  const Bytes sound = write_announcement({.label = "ab", .ordered = false, .max_retransmits = 3, .protocol = "p"});
  EXPECT_EQ(sound, (Bytes{3, 0x81, 1, 0, 0, 0, 0, 3, 0, 2, 0, 1, 'a', 'b', 'p'}));
  ASSERT_TRUE(read_announcement(sound));
  const auto changed = [&](std::size_t at, std::uint8_t value) {
    Bytes copy = sound;
    copy[at] = value;
    return copy;
  };
  EXPECT_FALSE(read_announcement(BytesView(sound).first(sound.size() - 1))) << "cut short";
  // Byte 9 is the low half of the label's size: with 1, the label is "a", the protocol "b", and
  // the "p" remains.
  EXPECT_FALSE(read_announcement(changed(9, 1))) << "bytes left over";
  EXPECT_FALSE(read_announcement(changed(9, 200))) << "a label beyond the end";
  EXPECT_FALSE(read_announcement(changed(1, 3))) << "an unknown kind of channel";
  // Byte 12 starts the label, and 0xff occurs nowhere in UTF-8.
  EXPECT_FALSE(read_announcement(changed(12, 0xff))) << "a label that is no text";
  EXPECT_FALSE(read_announcement({}));
}

TEST(Checksum, AgreesWithTheStandard) {
  EXPECT_EQ(crc32c(as_bytes("123456789")), 0xe3069283U);
  EXPECT_EQ(crc32c(Bytes(32, 0x00)), 0x8a9136aaU);
  EXPECT_EQ(crc32c(Bytes(32, 0xff)), 0x62a8ab43U);
}

}  // namespace
}  // namespace zelto::rtc
