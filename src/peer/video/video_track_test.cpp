/*
 * Runs the track over a pair of connected transports and compares what arrives with what was sent.
 * One test sends pictures through the viewer's reorder buffer and depacketizer, then goes through
 * the refusals. A second connects a viewer whose offer lacks the needed packetization mode, and a
 * third tries picture sizes and rates around the limits. Refusals are told apart by the text of
 * the thrown `MediaError`, with an empty text for success.
 */
#include "peer/video/video_track.hpp"

#include <regex>

#include "peer/transport/description_text.hpp"
#include "peer/transport/transport_pair_test.hpp"
#include "peer/video/h264_depacketizer.hpp"
#include "peer/video/rtp_reorder_buffer.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

/// The consent of the host of a session between these two certificates.
wire::SessionConsent consent_between(const Digest& own, const Digest& peer) {
  const wire::HelloContext context;
  wire::SessionConsent consent(BootClock::now(), context, wire::Role::host, true);
  EXPECT_TRUE(consent.decide(true, BootClock::now()));
  EXPECT_TRUE(consent.authenticate(
      {.context = context, .own_fingerprint = own, .peer_fingerprint = peer, .own_role = wire::Role::host},
      BootClock::now()));
  return consent;
}

// Only a `MediaError` becomes text; other exceptions pass through.
template <class Action>
std::string refusal(Action action) {
  try {
    action();
    return "";
  } catch (const MediaError& error) {
    return error.what();
  }
}

const std::string no_consent = "video requires active authenticated consent and a connected transport";
const std::string invalid = "invalid video frame or configuration";
const std::string no_payload = "negotiated peer has no compatible H264 payload";

/// A key frame of this size.
Bytes picture(std::size_t size) {
  // These 17 bytes hold three start codes, so a smaller size would cut into them. The filler 3
  // adds no further start code.
  Bytes bytes{0, 0, 0, 1, 0x67, 1, 0, 0, 0, 1, 0x68, 2, 0, 0, 0, 1, 0x65};
  bytes.resize(size, 3);
  return bytes;
}

async::Awaitable<> show_pictures() {
  TransportPair pair = co_await TransportPair::make();
  VideoTrack track(pair.host.peer_connection, {1920, 1080});
  const Digest viewer = sdp_dtls_fingerprint_sha256(pair.viewer.local_offer);
  // Not connected yet, so the state check refuses before any certificate is compared.
  EXPECT_EQ(refusal([&] { track.packetize(consent_between(viewer, viewer), picture(100), 1ms); }), no_consent);

  co_await pair.connect(pair.viewer.local_offer);
  const Digest host = remote_certificate_sha256(*pair.viewer.transport.peer_connection);
  const wire::SessionConsent consent = consent_between(host, viewer);

  auto arriving = co_await pair.viewer.transport.remote_tracks.receive();
  EXPECT_EQ(arriving->stream_id, "zelto-screen");
  RtpReorderBuffer packets(450ms);
  H264Depacketizer pictures;
  std::optional<std::uint32_t> last_timestamp;
  // 200,000 bytes exceed any single UDP datagram, so this picture has to be put together from
  // several packets.
  for (const std::size_t size : {100, 200'000, 5'000}) {
    for (rtc::RtpPacket& packet : track.packetize(consent, picture(size), 100ms)) {
      co_await track.write(consent, std::move(packet));
    }
    track.advance(3s);
    std::optional<SecretBytes> arrived;
    while (!arrived) {
      packets.push(SteadyClock::now(), (co_await arriving->packets.receive()).value());
      while (const auto packet = packets.take()) {
        arrived = pictures.push(SteadyClock::now(), *packet).value();
        if (!arrived) continue;
        // Each picture lasts 100 ms and a pause of 3 s follows: 3.1 s at 90,000 ticks a second are
        // 279,000, or 31 * 9000.
        if (last_timestamp) EXPECT_EQ(packet->timestamp - *last_timestamp, 31u * 9000);
        last_timestamp = packet->timestamp;
      }
    }
    EXPECT_TRUE(std::ranges::equal(*arrived, picture(size))) << size;
  }

  const Digest stranger{1};
  // Exactly 2 s passes and one nanosecond more does not; 8,388,609 bytes are one more than 8 MiB.
  // The consents with a stranger are active, so only the certificate comparison can refuse them.
  // The last consent was neither decided nor authenticated.
  const struct {
    wire::SessionConsent consent;
    Bytes unit;
    Duration duration;
    std::string sentence;
  } cases[] = {
      {consent, picture(100), 2s, ""},
      {consent, picture(100), 2s + 1ns, invalid},
      {consent, picture(100), 0s, invalid},
      {consent, {0, 0}, 1s, invalid},
      {consent, {0, 0, 2, 1}, 1s, invalid},
      {consent, picture(8'388'609), 1s, invalid},
      {consent_between(stranger, viewer), picture(100), 1s, no_consent},
      {consent_between(host, stranger), picture(100), 1s, no_consent},
      {wire::SessionConsent(BootClock::now(), {}, wire::Role::host, true), picture(100), 1s, no_consent},
  };
  for (const auto& [given, unit, duration, sentence] : cases) {
    EXPECT_EQ(refusal([&] { track.packetize(given, unit, duration); }), sentence);
  }
  co_await pair.close();
  // The same consent passed in the first case above, so the closed connection makes the
  // difference.
  EXPECT_EQ(refusal([&] { track.packetize(consent, picture(100), 1s); }), no_consent);
}

TEST(VideoTrack, shows_pictures_to_the_consenting_peer_only) {
  run(show_pictures());
}

async::Awaitable<> meet_an_old_viewer() {
  TransportPair pair = co_await TransportPair::make();
  VideoTrack track(pair.host.peer_connection, {1920, 1080});
  const std::string offer = pair.viewer.local_offer;
  // The offer is changed before it is used to connect, so the host finds no H264 codec with mode
  // 1.
  co_await pair.connect(std::regex_replace(offer, std::regex("packetization-mode=1"), "packetization-mode=0"));
  const wire::SessionConsent consent = consent_between(
      remote_certificate_sha256(*pair.viewer.transport.peer_connection), sdp_dtls_fingerprint_sha256(offer));
  // This refusal comes after the consent and certificate checks, so it also shows that both
  // passed.
  EXPECT_EQ(refusal([&] { track.packetize(consent, picture(100), 1s); }), no_payload);
  co_await pair.close();
}

TEST(VideoTrack, needs_a_viewer_that_puts_pictures_together) {
  run(meet_an_old_viewer());
}

TEST(VideoTrack, has_limits) {
  const auto runtime = rtc::default_transport_runtime();  // outlives the connection, which nobody closes
  const auto connection = std::make_shared<rtc::PeerConnection>(rtc::PeerConnectionOptions{});
  // 8192x4050 and 4320x7680 both have exactly 33,177,600 pixels, the most allowed. 4321x4321 has
  // fewer and fails by its shorter side, while 8192x4320 keeps within both sides and fails by its
  // area.
  const std::pair<VideoConfig, bool> cases[] = {
      {{1920, 1080, 60}, true}, {{8192, 4050, 15}, true},  {{4320, 7680, 15}, true}, {{0, 1080, 60}, false},
      {{8193, 100, 1}, false},  {{4321, 4321, 1}, false},  {{8192, 4320, 1}, false}, {{1920, 1080, 0}, false},
      {{640, 480, 61}, false},  {{4096, 2304, 60}, false}, {{3840, 2160, 60}, true},
  };
  for (const auto& [config, is_supported] : cases) {
    EXPECT_EQ(refusal([&] { VideoTrack(connection, config); }), is_supported ? "" : invalid)
        << config.width << "x" << config.height << " " << config.frame_rate;
  }
}

}  // namespace
}  // namespace zelto::peer
