#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "async/cell.hpp"
#include "async/notifier.hpp"
#include "media/frame_slot.hpp"
#include "media/screen_encoder.hpp"
#include "media/session_mirror.hpp"
#include "peer/control/control_link.hpp"
#include "peer/video/video_quality.hpp"
#include "peer/video/video_sender.hpp"

namespace zelto::peer {

/// Carries the host's screen to the viewer: the newest picture each time, as large and as good as the path allows, and
/// none while the screen stands still. Belongs to the session's thread.
class HostVideo {
public:
  /// Pictures are as large as the screen, but no larger than `most`, on which both sides agreed.
  /// `high_profile` tells that the viewer can do with that of H.264.
  HostVideo(std::shared_ptr<media::FrameSlot> screen, VideoSize most, bool relay_only, bool high_profile = false,
            platform::HardwareCodecs& codecs = platform::hardware_codecs());

  /// Goes on until something fails, with an `EngineError`. Start it early: it makes the first picture while the two
  /// computers still look for a way to each other.
  async::Awaitable<> run();

  /// How long the first picture took, once there is one.
  async::CellReader<Duration> time_to_first_picture() const { return first_picture_after_.changes(); }

  /// The viewer has proved who it is, and gets the first picture.
  void set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent);
  /// The control channel is open, and all other pictures follow.
  void set_control(std::shared_ptr<ControlLink> control);

  /// Goes on with another display. The capture of the present one is not looked at any more.
  void set_screen(std::shared_ptr<media::FrameSlot> screen);
  /// Shows the pictures to others, too, from the next key frame on. Another connection of the session may have
  /// published there until now.
  void set_mirror(std::shared_ptr<media::SessionMirror> mirror);

  // What the viewer says:
  void on_keyframe_request();
  void on_report(const wire::VideoReport& report);
  void set_mode(VideoMode mode);

  /// How it goes. Nothing is known before there is a track.
  struct Figures {
    std::uint64_t pictures = 0;
    std::uint64_t bytes = 0;
    VideoSize size;
    std::uint32_t bit_rate = 0;  // what the encoder is asked for
    std::string_view encoder;
    double pacing_rate = 0;  // this and the next one in bytes a second
    double delivered_rate = 0;
    Duration round_trip{};
    Duration queue_delay{};
    std::uint64_t bytes_in_flight = 0;
  };
  Figures figures() const;

private:
  struct Picture {
    media::EncodedFrame unit;
    Instant captured_at;
  };

  async::Awaitable<std::optional<Picture>> next_picture();
  async::Awaitable<std::optional<Picture>> encode(media::PictureKind kind);
  async::Awaitable<> send_first(const Picture& picture);
  async::Awaitable<> send(const Picture& picture);
  async::Awaitable<> send_idle_notice();

  void fit_size_to(const media::BgraFrame& frame);
  void follow_path();
  PathState path() const;
  bool is_keyframe_due() const;
  Instant refinement_due() const;

  std::shared_ptr<media::FrameSlot> screen_;
  const VideoSize most_;
  const bool relay_only_;
  const bool high_profile_;
  platform::HardwareCodecs& codecs_;
  std::shared_ptr<media::SessionMirror> mirror_ = std::make_shared<media::SessionMirror>();
  bool mirror_waits_ = false;  // for a key frame
  std::optional<VideoSender> sender_;
  std::shared_ptr<ControlLink> control_;
  async::Notifier news_;  // for the loop: what somebody else set or asked for

  const Instant start_ = SteadyClock::now();
  async::Cell<Duration> first_picture_after_;
  VideoSize native_;  // none before the first frame
  std::optional<VideoQuality> quality_;
  VideoMode mode_ = VideoMode::automatic;

  std::optional<media::ScreenEncoderJob> encoder_;
  std::string_view encoder_label_;
  bool encoder_wants_more_ = false;

  std::uint64_t seen_frame_ = 0;
  media::SharedFrame last_frame_;
  std::uint64_t pictures_ = 0;
  bool needs_keyframe_ = false;
  bool is_refined_ = false;  // as good as it can be
  Instant last_picture_ = start_;
  Instant last_sign_of_life_ = start_;  // for the viewer
};

}  // namespace zelto::peer
