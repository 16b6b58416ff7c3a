#pragma once

#include <memory>
#include <optional>

#include "peer/session/peer_link.hpp"
#include "peer/video/viewer_video.hpp"
#include "session/live_connection.hpp"

namespace zelto::peer {

/// Brings the pictures of one connection to the application. Belongs to the connection's thread.
class ViewerScreen {
public:
  explicit ViewerScreen(const session::PeerSessionStart& start);

  /// Goes on until there are no more pictures, with an `EngineError`.
  async::Awaitable<> show(async::QueueReceiver<rtc::RemoteTrack> tracks);

  /// The host can be told now how its pictures arrive.
  void set_control(std::shared_ptr<ControlLink> control, WantedReports reports);

  bool has_track() const { return video_ != nullptr; }
  std::uint64_t pictures() const { return pictures_; }
  std::uint64_t bytes() const { return bytes_; }
  Instant last_picture() const { return last_picture_; }
  /// Notified with each picture.
  async::Notifier& shown() { return shown_; }

private:
  void deliver(const ReceivedPicture& picture);

  const Uuid session_;
  const Uuid stream_;
  const std::shared_ptr<session::VideoDeliveryState> delivery_;
  std::shared_ptr<ViewerVideo> video_;
  std::shared_ptr<ControlLink> control_;
  WantedReports reports_ = WantedReports::none;
  std::uint64_t pictures_ = 0;
  std::uint64_t bytes_ = 0;
  Instant last_picture_ = SteadyClock::now();
  async::Notifier shown_;
};

}  // namespace zelto::peer
