#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "async/awaitable.hpp"
#include "async/notifier.hpp"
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

  /// Waits until the viewer has said something of the path, or has had enough time for it.
  async::Awaitable<> until_path_is_known();
  /// To be awaited before the next picture is taken: lets a full queue on the way run empty, for a while at most.
  async::Awaitable<> until_path_is_free();
  /// Returns when the whole picture has left. One at a time.
  async::Awaitable<> send(BytesView access_unit, Instant captured_at, bool is_keyframe);
  /// The same in small bursts, for the first picture: nothing is known of the path yet.
  async::Awaitable<> send_early(BytesView access_unit, Instant captured_at);

  // What the viewer says:
  /// False when the key frame that answers the request is on its way already.
  bool on_keyframe_request();
  void on_report(const wire::VideoReport& report);
  /// To be called from time to time: a viewer that says nothing any more may get nothing any more.
  void on_silence();

  /// More is sent than the path carries.
  bool is_held_up() const { return controller_.is_full() || is_late_; }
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
  const Instant start_ = SteadyClock::now();
  VideoPacer pacer_{start_};
  VideoRateController controller_{start_};
  std::optional<Instant> track_time_;
  std::uint64_t bytes_sent_ = 0;
  bool is_sending_keyframe_ = false;
  Instant keyframe_answer_{};  // when the viewer can first say something about the last key frame
  bool is_late_ = false;       // the last ordinary picture took long to leave
  async::Notifier report_came_;
};

}  // namespace zelto::peer
