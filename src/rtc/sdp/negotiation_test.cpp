/*
 * Takes offers and answers through make_offer, accept_offer, make_answer and agree, and checks
 * what each side concludes. Descriptions made here go through sent(), so the other side works from
 * written text; the browser descriptions are fixed texts, in some tests with one piece replaced so
 * that they no longer fit. The tests of MediaEngine leave descriptions aside and ask directly
 * which offered codecs it matches.
 */
#include "rtc/sdp/negotiation.hpp"

#include <gtest/gtest.h>

#include "rtc/rtp/header_extensions.hpp"
#include "rtc/sdp/browser_descriptions_test.hpp"

namespace zelto::rtc {
namespace {

// Every call builds an equal engine anew, so a test can give each step its own and still get the
// same payload types and extension ids.
MediaEngine engine() {
  MediaEngine engine;
  engine.register_default_codecs();
  // The order of registration shows in the offer: these three get the ids 1 to 3, and the
  // transport sequence, registered after them, gets 4. Another order would break the test that
  // compares the offer letter by letter.
  for (const auto uri : {header_extension::mid, header_extension::stream_id, header_extension::repaired_stream_id}) {
    engine.register_header_extension(MediaKind::video, uri);
  }
  for (const MediaKind kind : {MediaKind::video, MediaKind::audio}) {
    engine.register_feedback(kind, "transport-cc");
    engine.register_header_extension(kind, header_extension::transport_sequence);
  }
  return engine;
}

// Fills the whole digest with the first character of the name, which must not be empty. "viewer"
// gives 0x76 in all 32 bytes and "host" gives 0x68, so the two sides can be told apart.
Digest fingerprint_of(std::string_view name) {
  Digest fingerprint;
  fingerprint.fill(static_cast<std::uint8_t>(name[0]));
  return fingerprint;
}

// The name also serves as the ICE user fragment, so a test sees from peer.ufrag whose parameters
// an agreement holds. ICE asks for at least 4 characters there and 22 in the password: "host" and
// the password here have just that many.
LocalParameters local(std::string_view name) {
  LocalParameters parameters;
  parameters.session_id = 42;
  parameters.cname = name;
  parameters.transport.ufrag = name;
  parameters.transport.password = "0123456789abcdefghijkl";
  parameters.transport.fingerprints = {fingerprint_of(name)};
  parameters.has_data_channels = true;
  return parameters;
}

// Neither has a mid yet. Tests copy them into a vector of their own, because make_offer and
// accept_offer change the transceivers they are given.
const Transceiver viewer{MediaKind::video, Direction::recvonly};
const Transceiver host{MediaKind::video, Direction::sendrecv, SentTrack{1000, "screen", "video-1"}};

std::vector<int> payload_types(const std::vector<Codec>& codecs) {
  std::vector<int> types;
  for (const Codec& codec : codecs) types.push_back(codec.payload_type);
  return types;
}

/// What the other side reads.
SessionDescription sent(const SessionDescription& description) {
  // value() throws if the written text cannot be read back, which fails the test that called.
  return read_description(write_description(description)).value();
}

SessionDescription answer_of_host(const SessionDescription& offer) {
  std::vector<Transceiver> transceivers = {host};
  // Has to come before make_answer, which takes the transceivers as const and relies on the lines
  // they were given here. EXPECT and not ASSERT, because ASSERT can only return from a function
  // without a result.
  EXPECT_TRUE(accept_offer(engine(), offer, transceivers));
  return make_answer(engine(), offer, transceivers, local("host"));
}

TEST(Negotiation, the_offer_is_written_to_the_letter) {
  std::vector<Transceiver> transceivers = {viewer};
  const std::string offer = write_description(make_offer(engine(), transceivers, local("viewer")));
  // The same block stands in the video line and in the data channel line. The setup is actpass,
  // which leaves the choice of the DTLS role to the answerer.
  const std::string transport = fmt::format(
      "a=ice-ufrag:viewer\r\na=ice-pwd:0123456789abcdefghijkl\r\na=ice-options:trickle\r\n"
      "a=fingerprint:sha-256 {}\r\na=setup:actpass\r\n",
      fmt::join(std::vector<std::string>(32, "76"), ":"));
  const auto h264 = [](std::string_view type, std::string_view parameters) {
    std::string lines =
        fmt::format("a=rtpmap:{0} H264/90000\r\na=fmtp:{0} level-asymmetry-allowed=1;{1}\r\n", type, parameters);
    // "transport-cc" stands last because engine() registers it after the default codecs, which
    // bring the other four.
    for (const char* const feedback : {"goog-remb", "ccm fir", "nack", "nack pli", "transport-cc"}) {
      lines += fmt::format("a=rtcp-fb:{} {}\r\n", type, feedback);
    }
    return lines;
  };
  // The transceiver gets mid 0 and the data channels, which come last, get mid 1; the BUNDLE group
  // names both. Each H264 entry is followed by its rtx entry, whose apt points back to it: 103
  // repairs 102, 105 repairs 104 and 107 repairs 106.
  EXPECT_EQ(offer,
            "v=0\r\no=- 42 1 IN IP4 0.0.0.0\r\ns=-\r\nt=0 0\r\na=group:BUNDLE 0 1\r\n"
            "m=video 9 UDP/TLS/RTP/SAVPF 102 103 104 105 106 107\r\nc=IN IP4 0.0.0.0\r\na=mid:0\r\n" +
                transport + "a=recvonly\r\na=rtcp-mux\r\na=rtcp-rsize\r\n" +
                h264("102", "packetization-mode=1;profile-level-id=64002a") +
                "a=rtpmap:103 rtx/90000\r\na=fmtp:103 apt=102\r\n" +
                h264("104", "packetization-mode=1;profile-level-id=42e01f") +
                "a=rtpmap:105 rtx/90000\r\na=fmtp:105 apt=104\r\n" +
                h264("106", "packetization-mode=0;profile-level-id=42e01f") +
                "a=rtpmap:107 rtx/90000\r\na=fmtp:107 apt=106\r\n"
                "a=extmap:1 urn:ietf:params:rtp-hdrext:sdes:mid\r\n"
                "a=extmap:2 urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id\r\n"
                "a=extmap:3 urn:ietf:params:rtp-hdrext:sdes:repaired-rtp-stream-id\r\n"
                "a=extmap:4 http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01\r\n"
                "m=application 9 UDP/DTLS/SCTP webrtc-datachannel\r\nc=IN IP4 0.0.0.0\r\na=mid:1\r\n" +
                transport + "a=sctp-port:5000\r\na=max-message-size:65536\r\n");
}

TEST(Negotiation, both_sides_draw_the_same_conclusions) {
  std::vector<Transceiver> transceivers = {viewer};
  const SessionDescription offer = make_offer(engine(), transceivers, local("viewer"));
  const SessionDescription answer = answer_of_host(sent(offer));
  // The host would send and receive, but the viewer only receives, so sending is all that is left
  // for the host.
  EXPECT_EQ(answer.sections[0].direction, Direction::sendonly);
  EXPECT_EQ(payload_types(answer.sections[0].codecs), payload_types(offer.sections[0].codecs));

  // Each side passes its own description as it made it and the peer's as it was read from text.
  // The local one comes first in both calls, and the role tells which of the two is the offer.
  const auto of_viewer = agree(engine(), LocalRole::offerer, offer, sent(answer));
  const auto of_host = agree(engine(), LocalRole::answerer, answer, sent(offer));
  ASSERT_TRUE(of_viewer) << of_viewer.error();
  ASSERT_TRUE(of_host) << of_host.error();
  EXPECT_EQ(of_viewer->peer.ufrag, "host");
  EXPECT_EQ(of_viewer->peer_fingerprint, fingerprint_of("host"));
  // The offer leaves the DTLS role open and the answer takes the active one, so the host begins
  // and the viewer waits.
  EXPECT_FALSE(of_viewer->begins_dtls);
  EXPECT_TRUE(of_host->begins_dtls);
  EXPECT_EQ(of_host->data->max_message_size, 65'536u);

  const RtpSection& received = of_viewer->media.at(0);
  EXPECT_TRUE(received.receives);
  EXPECT_FALSE(received.send_ssrc);
  EXPECT_EQ(received.track_id, "video-1");
  // The host announces SSRC 1000 alone, as a stream that repairs no other.
  EXPECT_EQ(received.announced_streams, (std::vector<AnnouncedStream>{{1000, std::nullopt}}));
  const RtpSection& sending = of_host->media.at(0);
  EXPECT_FALSE(sending.receives);
  EXPECT_EQ(sending.send_ssrc, 1000u);
  EXPECT_EQ(sending.mid_extension, 1);
  // Only the codecs that carry video are listed for sending: the rtx types 103, 105 and 107 are in
  // the answer but not here.
  EXPECT_EQ(payload_types(sending.send_codecs), (std::vector{102, 104, 106}));
}

TEST(Negotiation, a_browser_offers) {
  const SessionDescription offer = read_description(browser::receiving_offer).value();
  const SessionDescription answer = answer_of_host(offer);
  EXPECT_EQ(answer.bundle, offer.bundle);
  // The answer keeps the browser's payload types, although the engine's own offer would number the
  // same codecs from 102.
  EXPECT_EQ(answer.sections[0].formats, "108 109 114 115");
  EXPECT_EQ(answer.sections[0].direction, Direction::sendonly);
  EXPECT_EQ(answer.sections[0].transport.setup, DtlsSetup::active);
  const auto agreement = agree(engine(), LocalRole::answerer, answer, offer);
  ASSERT_TRUE(agreement) << agreement.error();
  EXPECT_EQ(payload_types(agreement->media.at(0).send_codecs), (std::vector{108, 114}));
  // Extension ids follow the offer as well: 9 here, where the engine's own offer uses 1.
  EXPECT_EQ(agreement->media[0].mid_extension, 9);
  // This is the limit of the peer, larger than the 65536 that local() states for this side, which
  // does not cap it.
  EXPECT_EQ(agreement->data->max_message_size, 262'144u);
}

TEST(Negotiation, a_browser_offers_to_send) {
  const SessionDescription offer = read_description(browser::sending_offer).value();
  // With no transceiver waiting, accept_offer has to add one that receives for each of the two
  // media lines, video and sound.
  std::vector<Transceiver> transceivers;
  ASSERT_TRUE(accept_offer(engine(), offer, transceivers));
  EXPECT_EQ(transceivers.size(), 2u);
  const SessionDescription answer = make_answer(engine(), offer, transceivers, local("viewer"));
  EXPECT_EQ(answer.sections[0].direction, Direction::recvonly);
  EXPECT_EQ(answer.sections[1].formats, "111");
  const auto agreement = agree(engine(), LocalRole::answerer, answer, offer);
  ASSERT_TRUE(agreement) << agreement.error();
  EXPECT_EQ(agreement->peer.candidates.size(), 2u);
  ASSERT_EQ(agreement->media.size(), 2u);
  EXPECT_TRUE(agreement->media[0].receives);
  // The second announced stream repairs another one and names its SSRC.
  EXPECT_EQ(agreement->media[0].announced_streams.at(1).repaired_ssrc, 2748444573u);
  EXPECT_EQ(agreement->media[0].transport_sequence_extension, 4);
  EXPECT_EQ(agreement->media[1].kind, MediaKind::audio);
}

TEST(Negotiation, a_browser_answers) {
  std::vector<Transceiver> transceivers = {viewer};
  const SessionDescription offer = make_offer(engine(), transceivers, local("viewer"));
  const auto agreement = agree(engine(), LocalRole::offerer, offer, read_description(browser::sending_answer).value());
  ASSERT_TRUE(agreement) << agreement.error();
  EXPECT_TRUE(agreement->media.at(0).receives);
  // What agreement keeps is the feedback that the answer repeats, not all that the offer proposed.
  EXPECT_TRUE(agreement->media[0].receive_codecs.at(2).has_feedback("nack"));
  EXPECT_FALSE(agreement->media[0].receive_codecs[2].has_feedback("goog-remb"));  // offered, but not answered
  EXPECT_FALSE(agreement->begins_dtls);
  EXPECT_EQ(agreement->data->max_message_size, 65'536u);  // not stated
}

// Replaces every occurrence. The search goes on behind the inserted text, or a replacement that
// contains what it replaces, such as the one for "m=application", would be found again without
// end. An empty `what` would match at every step and never finish either, so callers must not pass
// one.
std::string replaced(std::string_view text, std::string_view what, std::string_view with) {
  std::string changed(text);
  for (std::size_t at = changed.find(what); at != changed.npos; at = changed.find(what, at + with.size())) {
    changed.replace(at, what.size(), with);
  }
  return changed;
}

TEST(Negotiation, unusable_offers_are_refused) {
  const struct {
    std::string_view what;
    std::string_view with;
    std::string_view error;
  } cases[] = {
      {"a=ice-pwd", "a=x", "the description holds no ICE credentials"},
      {"sha-256", "sha-1", "the description holds no SHA-256 fingerprint"},
      {"a=setup:actpass",
       "a=fingerprint:sha-256 " /* a second, all alike */
       "00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:00:01",
       "the description holds two different fingerprints"},
      {" 9 UDP", " 0 UDP", "the offer holds nothing that this side supports"},
  };
  for (const auto& [what, with, error] : cases) {
    std::vector<Transceiver> transceivers;
    // The changed text must still be readable, or value() throws here: the refusal under test has
    // to come from accept_offer and not from the reader.
    const auto offer = read_description(replaced(browser::receiving_offer, what, with)).value();
    const auto accepted = accept_offer(engine(), offer, transceivers);
    EXPECT_FALSE(accepted);
    // error() may only be read when there is no success, hence the check after an EXPECT that does
    // not stop the test.
    if (!accepted) EXPECT_EQ(accepted.error(), error);
  }
}

TEST(Negotiation, lines_that_cannot_be_served_are_refused_alone) {
  const struct {
    const char* name;
    std::string_view what;
    std::string_view with;
    // One flag for each line in the order of the offer: video, sound, data channels.
    std::vector<bool> refused;
  } cases[] = {
      {"all is well", "", "", {false, false, false}},
      {"unknown codecs", "H264", "H265", {true, false, false}},
      {"reports on a port of their own", "a=rtcp-mux", "a=x", {true, true, false}},
      {"several transports", "a=group:BUNDLE 0 1 2", "a=x", {false, true, true}},
      {"sound apart", "a=group:BUNDLE 0 1 2", "a=group:BUNDLE 0 2", {false, true, false}},
      {"an old kind of data channels", "UDP/DTLS/SCTP webrtc-datachannel", "DTLS/SCTP 5000", {false, false, true}},
  };
  for (const auto& [name, what, with, refused] : cases) {
    // The unchanged case has to go around replaced(), which would never return for an empty
    // `what`.
    const auto offer = read_description(what.empty() ? std::string(browser::sending_offer)
                                                     : replaced(browser::sending_offer, what, with))
                           .value();
    const SessionDescription answer = answer_of_host(offer);
    std::vector<bool> result;
    for (const MediaSection& section : answer.sections) result.push_back(section.refused);
    EXPECT_EQ(result, refused) << name;
    // Refused lines must also survive writing and reading, since an answer keeps a place for every
    // line of the offer.
    EXPECT_EQ(sent(answer), answer) << name;
  }
}

// Each change breaks one thing that the answer must share with the offer or bring along: the mid,
// the kind of a line, the number of lines, at least one line in use, and the ICE credentials.
TEST(Negotiation, answers_that_do_not_fit_are_refused) {
  const struct {
    std::string_view what;
    std::string_view with;
  } cases[] = {
      {"a=mid:0", "a=mid:7"}, {"m=video", "m=audio"}, {"m=application", "m=audio 9 UDP/TLS/RTP/SAVPF 0\nm=application"},
      {" 9 UDP", " 0 UDP"},   {"a=ice-ufrag", "a=x"},
  };
  // One offer serves all cases, since agree takes it as const. It has two lines: video with mid 0
  // and the data channels with mid 1.
  std::vector<Transceiver> transceivers = {viewer};
  const SessionDescription offer = make_offer(engine(), transceivers, local("viewer"));
  for (const auto& [what, with] : cases) {
    const auto answer = read_description(replaced(browser::sending_answer, what, with)).value();
    EXPECT_FALSE(agree(engine(), LocalRole::offerer, offer, answer)) << with;
  }
}

// Packetization mode and profile decide a match; the level does not. The answer takes the lower
// level of the two sides: 640033 against the engine's 64002a gives 64002a, while 42c00b keeps its
// own 0b. A missing packetization mode counts as 0, and in mode 0 the engine has only 42e01f, so a
// 64001f offered there finds nothing.
TEST(MediaEngine, codecs_match_by_what_matters) {
  const struct {
    const char* name;
    std::string_view parameters;
    std::string_view answer;  // empty: no match
  } cases[] = {
      {"H264", "packetization-mode=1;profile-level-id=42e01f;level-asymmetry-allowed=1", "1;profile-level-id=42e01f"},
      {"h264", "level-asymmetry-allowed=1; packetization-mode=1; profile-level-id=42E034", "1;profile-level-id=42e01f"},
      {"H264", "packetization-mode=1;profile-level-id=42c00b", "1;profile-level-id=42c00b"},
      {"H264", "packetization-mode=1;profile-level-id=640033", "1;profile-level-id=64002a"},
      {"H264", "packetization-mode=1;profile-level-id=42001f", "1;profile-level-id=42001f"},
      {"H264", "packetization-mode=1;profile-level-id=4d001f", "1;profile-level-id=4d001f"},
      {"H264", "packetization-mode=1;profile-level-id=640c1f", "1;profile-level-id=640c1f"},
      {"H264", "packetization-mode=1;profile-level-id=2c001f", ""},
      {"H264", "packetization-mode=0;profile-level-id=64001f", ""},
      {"H264", "profile-level-id=42e01f", "0;profile-level-id=42e01f"},
      {"H264", "", "0;profile-level-id=42e01f"},
      {"VP8", "", ""},
  };
  for (const auto& [name, parameters, answer] : cases) {
    // The engine numbers its own video codecs from 102, so finding 99 in the result shows that the
    // payload type of the offer is kept.
    const Codec offered{MediaKind::video, 99, name, 90'000, 0, std::string(parameters)};
    const auto matching = engine().matching_codecs(MediaKind::video, std::array{offered});
    // Has to stop the test on a wrong count, because matching[0] is read below.
    ASSERT_EQ(matching.size(), answer.empty() ? 0u : 1u) << parameters;
    if (matching.empty()) continue;
    EXPECT_EQ(matching[0].payload_type, 99);
    // The parameters come out in one fixed order and in lower case, however the offer wrote them.
    EXPECT_EQ(matching[0].parameters, fmt::format("level-asymmetry-allowed=1;packetization-mode={}", answer));
  }
}

// The engine does not list profile 4200, and takes it only as a substitute.
TEST(MediaEngine, another_profile_serves_only_where_none_matches) {
  const Codec baseline{MediaKind::video, 99, "H264", 90'000, 0, "packetization-mode=1;profile-level-id=42001f"};
  // apt=99 ties this to the baseline codec, so it stays or goes with it.
  const Codec repair{MediaKind::video, 100, "rtx", 90'000, 0, "apt=99"};
  const Codec unsplit{MediaKind::video, 101, "H264", 90'000, 0, "packetization-mode=0;profile-level-id=42e01f"};
  const Codec known{MediaKind::video, 102, "H264", 90'000, 0, "packetization-mode=1;profile-level-id=42e01f"};
  const auto matching = [](std::vector<Codec> offered) {
    return payload_types(engine().matching_codecs(MediaKind::video, offered));
  };
  // Whether a match exists is judged for each packetization mode: 101 matches in mode 0 and does
  // not displace 99 in mode 1. Once 102 matches in mode 1, the substitute 99 is dropped, and its
  // repair 100 with it.
  EXPECT_EQ(matching({baseline, repair, unsplit}), (std::vector{99, 100, 101}));
  EXPECT_EQ(matching({baseline, repair, known}), std::vector{102});
}

}  // namespace
}  // namespace zelto::rtc
