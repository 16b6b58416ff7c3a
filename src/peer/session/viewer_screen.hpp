#pragma once

#include <memory>
#include <optional>

#include "peer/session/peer_link.hpp"
#include "peer/video/viewer_video.hpp"
#include "session/video/received_video.hpp"

namespace zelto::peer {

/// Brings the pictures of one connection to the application, decoded or as they came. Belongs to the connection's
/// thread.
class ViewerScreen {
public:
  explicit ViewerScreen(const session::PeerSessionStart& start);

  // Tasks:

  /// Goes on until there are no more pictures, with an `EngineError`.
  async::Awaitable<> show(async::QueueReceiver<rtc::RemoteTrack> tracks);
  /// Gets key frames for those who cannot go on without.
  async::Awaitable<> serve_requests();

  /// The host can be told now how its pictures arrive.
  void set_control(std::shared_ptr<ControlLink> control, WantedReports reports);

  /// For others who want to see the pictures.
  const std::shared_ptr<session::ReceivedVideo>& video() const { return witnesses_; }

  bool has_track() const { return video_ != nullptr; }
  bool is_compressed() const { return is_compressed_; }
  bool uses_hardware() const { return is_compressed_ || (video_ && video_->decodes_in_hardware()); }
  std::uint64_t pictures() const { return pictures_; }
  std::uint64_t bytes() const { return bytes_; }
  Instant last_picture() const { return last_picture_; }
  /// Notified with each picture.
  async::Notifier& shown() { return shown_; }

private:
  void follow_output();
  void pass_on(const VideoUnit& unit);
  bool queue(const VideoUnit& unit, bool is_keyframe);
  void show_picture(ReceivedPicture picture);
  void note(const VideoUnit& unit);

  const Uuid session_;
  const wire::LinkId stream_;
  const session::ConnectionFlags flags_;
  const std::shared_ptr<session::VideoDeliveryState> delivery_;
  const std::shared_ptr<session::ReceivedVideo> witnesses_ = std::make_shared<session::ReceivedVideo>();
  std::shared_ptr<ViewerVideo> video_;
  std::shared_ptr<ControlLink> control_;
  WantedReports reports_ = WantedReports::none;

  bool is_compressed_ = false;
  bool needs_keyframe_ = false;             // of the application's own decoder
  std::optional<VideoUnit> last_keyframe_;  // while nothing else was shown since

  std::uint64_t sequence_ = 0;
  std::uint64_t pictures_ = 0;
  std::uint64_t bytes_ = 0;
  Instant last_picture_ = SteadyClock::now();
  async::Notifier shown_;
};

}  // namespace zelto::peer
