#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "async/awaitable.hpp"
#include "peer/video/video_pacer.hpp"
#include "peer/video/video_rate_controller.hpp"
#include "peer/video/video_track.hpp"

namespace zelto::peer {

/// Brings encoded pictures to one viewer, no faster than its path carries them, and learns from the viewer's reports
/// how fast that is. Belongs to the session's thread.
class VideoSender {
public:
  VideoSender(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent)
      : track_(std::move(track)), consent_(std::move(consent)) {}

  /// Returns when the whole picture has left. One at a time.
  async::Awaitable<> send(BytesView access_unit, Instant captured_at, bool is_keyframe);
  /// The same in small bursts, for the first picture: nothing is known of the path yet.
  async::Awaitable<> send_early(BytesView access_unit, Instant captured_at);

  // What the viewer says:
  void on_keyframe_request() { pacer_.on_keyframe_request(SteadyClock::now()); }
  void on_report(const wire::VideoReport& report);
  /// To be called from time to time: a viewer that says nothing any more may get nothing any more.
  void on_silence();

  /// What may be sent, in bytes a second.
  double rate() const { return pacer_.rate(); }
  /// What is known of the path.
  const VideoRateController& path() const { return controller_; }
  std::uint64_t bytes_sent() const { return bytes_sent_; }

private:
  std::vector<rtc::RtpPacket> packetize(BytesView access_unit, Instant captured_at);
  async::Awaitable<> write(rtc::RtpPacket packet);

  const std::shared_ptr<VideoTrack> track_;
  const std::shared_ptr<const wire::SessionConsent> consent_;
  VideoPacer pacer_{SteadyClock::now()};
  VideoRateController controller_{SteadyClock::now()};
  std::optional<Instant> track_time_;
  std::uint64_t bytes_sent_ = 0;
};

}  // namespace zelto::peer
