#pragma once

#include <memory>
#include <string>

#include "async/task_group.hpp"
#include "peer/control/control_link.hpp"
#include "peer/video/video_quality.hpp"
#include "peer/video/video_track.hpp"
#include "wire/video_report.hpp"

namespace zelto::peer {

/// The pictures that a host sends on one connection. Belongs to the connection's thread. Failures are thrown as
/// `EngineError`, or end one of the tasks.
class HostFeed {
public:
  virtual ~HostFeed() = default;

  /// Waits until there is something to show.
  virtual async::Awaitable<> prepare() = 0;
  /// The id of the display that is shown.
  virtual const std::string& display() const = 0;

  /// Begins to make pictures, no larger than `most`. They wait for the two next calls. `high_profile` tells that the
  /// viewer can do with that of H.264.
  virtual void start(async::TaskGroup& tasks, VideoSize most, bool high_profile) = 0;
  /// The viewer has proved who it is, and gets the first picture.
  virtual void set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) = 0;
  /// The control channel is open, and all other pictures follow.
  virtual void set_control(std::shared_ptr<ControlLink> control) = 0;

  // What the viewer says:
  virtual void on_keyframe_request() = 0;
  virtual void on_report(const wire::VideoReport& report) = 0;
};

}  // namespace zelto::peer
