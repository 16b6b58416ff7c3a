/*
 * Checks the reader and the writer of session descriptions against each other and against recorded
 * browser texts. Descriptions are compared as values, not as text, because the writer puts lines
 * in an order of its own. Further tests cover lines that must be ignored, values inherited from
 * the session part, texts that must be refused and the limit on written candidates.
 */
#include "rtc/sdp/description.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "rtc/sdp/browser_descriptions_test.hpp"

namespace zelto::rtc {
namespace {

// The recorded texts end their lines with a bare line feed; this gives the form that goes over the
// wire.
std::string with_crlf(std::string_view text) {
  std::string lines;
  for (const char c : text) lines += c == '\n' ? "\r\n" : std::string(1, c);
  return lines;
}

TEST(Description, is_the_same_after_it_was_written_and_read) {
  for (const std::string_view text : {browser::receiving_offer, browser::sending_offer, browser::sending_answer}) {
    const auto description = read_description(text);
    ASSERT_TRUE(description);
    EXPECT_EQ(read_description(with_crlf(text)), description);
    // Fails when the writer leaves out something the reader understands, or writes it in a form
    // the reader takes differently.
    EXPECT_EQ(read_description(write_description(*description)), description);
  }
}

TEST(Description, gives_what_a_browser_said) {
  const auto offer = read_description(browser::sending_offer).value();
  EXPECT_EQ(offer.bundle, (std::vector<std::string>{"0", "1", "2"}));
  ASSERT_EQ(offer.sections.size(), 3u);
  const MediaSection& video = offer.sections[0];
  EXPECT_EQ(video.transport.password, "xtchbNzuq89ODOCzbuSjXN3r");
  // The first pair of digits in the fingerprint, read as hexadecimal.
  EXPECT_EQ(video.transport.fingerprints.at(0)[0], 0x54);
  EXPECT_EQ(video.transport.setup, DtlsSetup::actpass);
  ASSERT_EQ(video.transport.candidates.size(), 2u);
  EXPECT_TRUE(video.transport.candidates[0].starts_with("candidate:2930419411 1 udp"));
  EXPECT_EQ(video.direction, Direction::sendrecv);
  EXPECT_EQ(video.track_id, "abaf12fd-3bda-4168-a108-dfc62ba495e2");
  // The second stream repairs the first, which the reader learns from the FID group.
  EXPECT_EQ(video.streams, (std::vector<AnnouncedStream>{{2748444573, std::nullopt}, {3061968150, 2748444573}}));
  ASSERT_EQ(video.codecs.size(), 4u);
  EXPECT_EQ(video.codecs[2].mime_type(), "video/H264");
  EXPECT_EQ(video.codecs[2].feedback, (std::vector<std::string>{"transport-cc", "nack", "nack pli"}));
  // A repair codec names its original in "apt", here 108.
  EXPECT_EQ(video.codecs[3].repaired_payload_type(), 108);
  EXPECT_EQ(offer.sections[1].codecs[0].channels, 2);
  EXPECT_EQ(offer.sections[2].max_message_size, 262'144u);
}

TEST(Description, what_the_reader_does_not_know_changes_nothing) {
  const auto plain = read_description(browser::sending_answer);
  // Besides unknown names these hold known ones with bad values: payload type 300 is above 127,
  // 104 comes without a name, a FID group has one number, a fingerprint has two bytes, and port
  // 70000 does not fit 16 bits.
  const std::string strange[] = {
      "a=x-vendor-thing:1",
      "a=x-vendor-flag",
      "a=",
      "b=AS:2000",
      "a=rtpmap:300 H264/90000",
      "a=rtpmap:104",
      "a=fmtp",
      "a=extmap:x urn:thing",
      "a=ssrc:text cname:a",
      "a=ssrc-group:FID 1",
      "a=fingerprint:sha-1 C8:73:ED:45:F8:A1:C6:A2:09:7C:10:A8:D5:95:EB:08:B9:83:7F:87",
      "a=fingerprint:sha-256 C8:73",
      "a=setup:holdconn",
      "a=sctp-port:70000",
      "",
  };
  for (const std::string& line : strange) {
    for (const char* const place : {"a=group", "m=video", "a=sendonly", "m=application", "a=sctp-port"}) {
      std::string text(browser::sending_answer);
      // The line goes in front of the first match, which puts it into the session part as well as
      // into sections of media and data. Each place has to occur in the text, or insert throws.
      text.insert(text.find(place), line + "\n");
      EXPECT_EQ(read_description(text), plain) << line << " before " << place;
    }
    // As an application adds lines of its own to the end.
    EXPECT_EQ(read_description(with_crlf(browser::sending_answer) + "\r\n" + line + "\r\n"), plain) << line;
  }
}

TEST(Description, the_first_part_speaks_for_all_lines) {
  const auto description = read_description(
      "v=0\na=ice-ufrag:all\na=ice-pwd:secret\na=setup:passive\n"
      "m=video 0 UDP/TLS/RTP/SAVPF 96\na=bundle-only\na=rtpmap:96 VP8/90000\na=rtcp-fb:* nack\n"
      "m=application 0 UDP/DTLS/SCTP webrtc-datachannel\na=ice-ufrag:own\n");
  ASSERT_TRUE(description);
  // The tuple holds references, so both names stand for the sections themselves.
  const auto& [video, data] = std::tie(description->sections[0], description->sections[1]);
  EXPECT_EQ(video.transport.ufrag, "all");
  EXPECT_EQ(video.transport.setup, DtlsSetup::passive);
  // Port 0 alone would mean refused; bundle-only takes that back. The data section below has port
  // 0 without it.
  EXPECT_FALSE(video.refused);
  EXPECT_TRUE(video.codecs[0].has_feedback("nack"));
  EXPECT_EQ(data.transport.ufrag, "own");
  EXPECT_EQ(data.transport.password, "secret");
  EXPECT_TRUE(data.refused);
}

TEST(Description, other_texts_are_refused) {
  // A head that reads well by itself, so the cases built on it fail because of the line they add.
  const std::string start = "v=0\ns=-\n";
  const struct {
    const char* name;
    std::string text;
  } cases[] = {
      {"empty", ""},
      {"blank", "\r\n\r\n"},
      {"some text", "hello"},
      {"another version", "v=1\n"},
      {"no version", "s=-\n"},
      {"a line that is none", start + "nonsense\n"},
      {"media without a port", start + "m=video\n"},
      {"media on an impossible port", start + "m=video 70000 UDP/TLS/RTP/SAVPF 96\n"},
      {"media without formats", start + "m=video 9 UDP/TLS/RTP/SAVPF\n"},
      {"too long", start + "a=" + std::string(max_description_size, 'x')},
  };
  // The last case would be an unknown attribute that does no harm, were it not for its length.
  for (const auto& [name, text] : cases) EXPECT_FALSE(read_description(text)) << name;
}

TEST(Description, stays_short_enough_with_any_number_of_candidates) {
  auto description = read_description(browser::receiving_offer).value();
  // Each line takes under 60 bytes or just about that, so all 2000 come to well over 100,000
  // bytes, far above the writer's limit.
  for (int i = 0; i < 2000; ++i) {
    description.add_candidate(fmt::format("candidate:{} 1 udp 2130706431 192.0.2.1 {} typ host", i, 10'000 + i));
  }
  description.complete_candidates();
  const std::string text = write_description(description);
  EXPECT_LT(text.size(), 50'000u);
  const auto read = read_description(text).value();
  for (const MediaSection& section : read.sections) {
    // Shows that the room is shared: the first section must not use it up and leave the others
    // with few.
    EXPECT_GT(section.transport.candidates.size(), 200u);
    // The end mark is written even when the list before it was cut short.
    EXPECT_TRUE(section.transport.candidates_complete);
  }
}

}  // namespace
}  // namespace zelto::rtc
