#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "async/notifier.hpp"
#include "media/frame_slot.hpp"
#include "media/screen_encoder.hpp"
#include "peer/control/control_link.hpp"
#include "peer/video/video_pacer.hpp"
#include "peer/video/video_quality.hpp"
#include "peer/video/video_rate_controller.hpp"
#include "peer/video/video_track.hpp"

namespace zelto::peer {

/// Carries the host's screen to the viewer: the newest picture each time, as large and as good as the path allows, and
/// none while the screen stands still. Belongs to the session's thread.
class HostVideo {
public:
  /// `size` is the one that both sides agreed on; the screen's own may differ. Throws an `EngineError` when there is no
  /// encoder to be had.
  HostVideo(std::shared_ptr<media::FrameSlot> screen, VideoSize size, bool relay_only);

  /// Goes on until something fails, with an `EngineError`. Start it early: it makes the first picture while the two
  /// computers still look for a way to each other.
  async::Awaitable<> run();

  /// The viewer has proved who it is, and gets the first picture.
  void set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent);
  /// The control channel is open, and all other pictures follow.
  void set_control(std::shared_ptr<ControlLink> control);

  // What the viewer says:
  void on_keyframe_request();
  void on_report(const wire::VideoReport& report);
  void set_mode(VideoMode mode);

private:
  struct Picture {
    media::EncodedFrame unit;
    Duration time;  // since the session began
  };

  async::Awaitable<std::optional<Picture>> next_picture();
  async::Awaitable<std::optional<Picture>> encode(media::SharedFrame frame);
  async::Awaitable<> send_first(const Picture& picture);
  async::Awaitable<> send(const Picture& picture);
  std::vector<rtc::RtpPacket> packetize(const Picture& picture);
  async::Awaitable<> write(rtc::RtpPacket packet);
  async::Awaitable<> send_idle_notice();

  void follow_path();
  void start_encoder();

  const std::shared_ptr<media::FrameSlot> screen_;
  std::shared_ptr<VideoTrack> track_;
  std::shared_ptr<const wire::SessionConsent> consent_;
  std::shared_ptr<ControlLink> control_;
  async::Notifier news_;  // for the loop: what somebody else set or asked for

  const Instant start_ = SteadyClock::now();
  VideoPacer pacer_{start_};
  VideoRateController controller_{start_};
  VideoQuality quality_;
  VideoMode mode_ = VideoMode::automatic;

  std::optional<media::ScreenEncoderJob> encoder_;
  VideoSize encoder_size_;
  std::string_view encoder_label_;
  std::optional<std::uint32_t> new_bit_rate_;  // for the running encoder
  bool encoder_wants_more_ = false;

  std::uint64_t seen_frame_ = 0;
  media::SharedFrame last_frame_;
  std::uint64_t pictures_ = 0;
  bool needs_keyframe_ = false;
  Duration track_time_{};
  Instant last_sign_of_life_ = start_;  // for the viewer
};

}  // namespace zelto::peer
