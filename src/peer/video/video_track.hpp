#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/awaitable.hpp"
#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "base/error.hpp"
#include "rtc/peer_connection.hpp"
#include "rtc/rtp/h264_payloader.hpp"
#include "wire/session_consent.hpp"

namespace zelto::peer {

/// Why video cannot be sent.
class MediaError : public EngineError {
public:
  enum class Kind { no_consent, invalid_frame, no_h264_payload };

  explicit MediaError(Kind kind);
  Kind kind() const { return kind_; }

private:
  Kind kind_;
};

struct VideoConfig {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint32_t frame_rate = 60;
};

/// The host's screen on its way to the viewer. Everything that leaves here needs the session's consent, and a
/// connection to the very computer that gave it. Failures are thrown as `MediaError`.
class VideoTrack {
public:
  /// Adds the track to a connection, before the peer's offer is answered.
  VideoTrack(std::shared_ptr<rtc::PeerConnection> connection, const VideoConfig& config);

  /// The packets of an encoded picture, in the order in which they have to leave. A picture lasts 2 seconds at most;
  /// `advance` lets longer pauses pass.
  std::vector<rtc::RtpPacket> packetize(const wire::SessionConsent& consent, BytesView access_unit, Duration duration);
  void advance(Duration pause) { payloader_.advance(pause); }

  /// Sends one packet and tells the number that it got.
  async::Awaitable<std::uint16_t> write(const wire::SessionConsent& consent, rtc::RtpPacket packet);

private:
  void require_consent(const wire::SessionConsent& consent) const;
  bool leads_to(const wire::SessionConsent::Fingerprints& expected);

  std::shared_ptr<rtc::PeerConnection> connection_;
  rtc::TrackSender sender_;
  rtc::H264Payloader payloader_;
  std::optional<wire::SessionConsent::Fingerprints> certificates_;  // those of the connection, once both are known
};

}  // namespace zelto::peer
