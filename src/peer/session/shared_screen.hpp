#pragma once

#include <memory>
#include <string>
#include <vector>

#include "async/awaitable.hpp"
#include "media/capture_worker.hpp"
#include "peer/video/host_video.hpp"
#include "platform/seat.hpp"
#include "session/session.hpp"
#include "session/viewer_choices.hpp"

namespace zelto::peer {

/// The display of this computer that a session shows: the one that its person chose, until the viewer chooses another.
/// Belongs to the connection's thread.
class SharedScreen {
public:
  SharedScreen(std::shared_ptr<platform::Seat> seat, const session::Session& session);

  const std::string& display() const { return display_; }

  /// Begins to take pictures. Throws an `EngineError` when that is impossible.
  async::Awaitable<std::shared_ptr<media::FrameSlot>> capture();

  /// What the viewer can choose from, by index; empty when there is no choice.
  async::Awaitable<std::vector<std::string>> choices(bool knows_all_displays) const;

  /// A task beside the video: brings it what the viewer chooses. The old display is shown until the new one is
  /// captured.
  static async::Awaitable<> follow_viewer(std::shared_ptr<SharedScreen> screen, std::shared_ptr<HostVideo> video);

private:
  async::Awaitable<std::shared_ptr<media::CaptureWorker>> start_capture() const;

  const std::shared_ptr<platform::Seat> seat_;
  const std::shared_ptr<session::ViewerChoices> wishes_;
  std::string display_;
  std::shared_ptr<media::CaptureWorker> worker_;
};

}  // namespace zelto::peer
