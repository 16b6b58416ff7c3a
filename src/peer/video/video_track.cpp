/*
 * Turns encoded pictures into RTP packets and sends them, checking the session's consent at both
 * steps. Packetizing checks in a fixed order: consent and connection state, then the unit and its
 * duration, then the certificates, then the codec, so the first failing check decides which
 * `MediaError` is thrown. Writing repeats only the first check for each packet, because consent or
 * path may end while a picture is leaving. The connection's certificate digests are kept after the
 * first successful lookup.
 */
#include "peer/video/video_track.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/crypto.hpp"
#include "media/h264_access_unit.hpp"

namespace zelto::peer {
namespace {

using Kind = MediaError::Kind;

constexpr Duration longest_duration = std::chrono::seconds(2);

const char* sentence(Kind kind) {
  switch (kind) {
    case Kind::no_consent:
      return "video requires active authenticated consent and a connected transport";
    case Kind::invalid_frame:
      return "invalid video frame or configuration";
    case Kind::no_h264_payload:
      return "negotiated peer has no compatible H264 payload";
  }
  return "";
}

/// What H.264 decoders can be expected to take.
bool is_supported(const VideoConfig& config) {
  const auto [shorter, longer] = std::minmax(config.width, config.height);
  // The sides are bounded before they are multiplied, so the products here and below fit in 32
  // bits.
  if (shorter == 0 || longer > 8192 || shorter > 4320 || shorter * longer > 33'177'600) return false;
  // Blocks of 16 by 16 pixels, with partly filled ones counted whole. 3840x2160 has 240 * 135 =
  // 32,400 and passes at 60 frames with 1,944,000 a second; 4096x2304 has 36,864 and fails with
  // 2,211,840.
  const std::uint32_t macroblocks = ((config.width + 15) / 16) * ((config.height + 15) / 16);
  return config.frame_rate >= 1 && config.frame_rate <= 60 && macroblocks * config.frame_rate <= 2'073'600;
}

rtc::TrackSender add_track(rtc::PeerConnection& connection, const VideoConfig& config) {
  if (!is_supported(config)) throw MediaError(Kind::invalid_frame);
  const std::uint32_t number = std::max(ByteReader(random_array<4>()).u32().value(), 1u);
  return connection.add_track({.stream_id = "zelto-screen", .track_id = fmt::format("zelto-video-{}", number)});
}

bool begins_with_start_code(BytesView access_unit) {
  const std::string_view text = as_text(access_unit);
  using namespace std::string_view_literals;
  // The `sv` literals keep the zero bytes; a plain C string would end at the first one and match
  // everything.
  return text.starts_with("\0\0\1"sv) || text.starts_with("\0\0\0\1"sv);
}

}  // namespace

MediaError::MediaError(Kind kind) : EngineError(sentence(kind)), kind_(kind) {}

// `sender_` is made from `connection_`, so `connection_` must stay declared before it in the
// class.
VideoTrack::VideoTrack(std::shared_ptr<rtc::PeerConnection> connection, const VideoConfig& config)
    : connection_(std::move(connection)), sender_(add_track(*connection_, config)) {}

std::vector<rtc::RtpPacket> VideoTrack::packetize(const wire::SessionConsent& consent, BytesView access_unit,
                                                  Duration duration) {
  require_consent(consent);
  if (access_unit.size() > media::max_h264_unit_bytes || !begins_with_start_code(access_unit) ||
      duration <= Duration::zero() || duration > longest_duration) {
    throw MediaError(Kind::invalid_frame);
  }
  const auto fingerprints = consent.peer_fingerprints(BootClock::now());
  if (!fingerprints || !leads_to(*fingerprints)) throw MediaError(Kind::no_consent);

  const auto codecs = sender_.codecs();
  const auto codec = std::ranges::find_if(codecs, [](const rtc::Codec& codec) {
    return codec.is_named("H264") && codec.parameter("packetization-mode") == "1";
  });
  if (codec == codecs.end()) throw MediaError(Kind::no_h264_payload);
  return payloader_.packetize(access_unit, codec->payload_type, duration);
}

async::Awaitable<std::uint16_t> VideoTrack::write(const wire::SessionConsent& consent, rtc::RtpPacket packet) {
  require_consent(consent);
  const auto number = co_await sender_.send(std::move(packet));
  if (!number) throw MediaError(Kind::no_consent);
  co_return *number;
}

void VideoTrack::require_consent(const wire::SessionConsent& consent) const {
  // A line that is silent for some seconds may come back, and the picture with it.
  const auto state = connection_->state().get();
  const bool has_path = state == rtc::PeerConnectionState::connected || state == rtc::PeerConnectionState::disconnected;
  if (!consent.host_active(BootClock::now()) || !has_path) throw MediaError(Kind::no_consent);
}

/// Whether the connection stands between the two certificates that were shown when the peer proved itself. A connection
/// keeps its certificates for life.
bool VideoTrack::leads_to(const wire::SessionConsent::Fingerprints& expected) {
  // A failed lookup stores nothing, so a later call tries again once the descriptions and the
  // peer's certificate are there.
  if (!certificates_) {
    const auto local = connection_->local_description();
    const auto chain = connection_->peer_certificate_chain();
    if (!local || local->sections.empty() || chain.empty()) return false;
    const auto& own = local->sections.front().transport.fingerprints;
    // With more than one fingerprint it would be open which of them to compare.
    if (own.size() != 1) return false;
    certificates_ = {own.front(), sha256(chain.front())};
  }
  return certificates_->own == expected.own && certificates_->peer == expected.peer;
}

}  // namespace zelto::peer
