/*
 * Holds one connection's capture worker, video and place among the connections of its session.
 * turns_ and wishes_ are parts of the session, by which its connections agree on who mirrors and
 * which display is chosen. worker_ comes from prepare(), video_ from start() and place_ from
 * set_control(), and the calls that are passed on to video_ need start() first.
 */
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "media/capture_worker.hpp"
#include "media/session_mirror.hpp"
#include "peer/session/host_feed.hpp"
#include "peer/session/mirror_turns.hpp"
#include "peer/video/host_video.hpp"
#include "platform/seat.hpp"
#include "session/connection/viewer_choices.hpp"
#include "session/session.hpp"

namespace zelto::peer {

/// Shows a display of this computer: the one that its person chose, until the viewer chooses another. Colleagues may
/// watch, too.
class OwnScreen : public HostFeed, public std::enable_shared_from_this<OwnScreen> {
public:
  OwnScreen(std::shared_ptr<platform::Seat> seat, std::shared_ptr<media::SessionMirrors> mirrors,
            const session::Session& session, std::string log_name, bool relay_only);
  ~OwnScreen() override;
  OwnScreen(const OwnScreen&) = delete;
  OwnScreen& operator=(const OwnScreen&) = delete;

  async::Awaitable<> prepare() override;
  const std::string& display() const override { return display_; }
  void start(async::TaskGroup& tasks, VideoSize most, bool high_profile) override;
  void set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) override;
  void set_control(std::shared_ptr<ControlLink> control) override;
  void on_keyframe_request() override { video_->on_keyframe_request(); }
  void on_report(const wire::VideoReport& report) override { video_->on_report(report); }

private:
  // Resolves and captures display_ as it stands at the call, and leaves it to the caller to keep
  // the worker.
  async::Awaitable<std::shared_ptr<media::CaptureWorker>> capture() const;
  async::Awaitable<> follow_viewer();
  async::Awaitable<> take_turns();
  async::Awaitable<> log_figures();

  const std::shared_ptr<platform::Seat> seat_;
  const std::shared_ptr<media::SessionMirrors> mirrors_;
  const std::shared_ptr<MirrorTurns> turns_;
  const std::shared_ptr<session::ViewerChoices> wishes_;
  const std::string wish_;                               // when this connection began
  std::optional<session::ChosenDisplay> replaced_wish_;  // where this connection shows another display
  const std::string log_name_;
  const bool relay_only_;
  // First the display asked for, after prepare() the one captured, and later each choice that
  // follow_viewer() takes up.
  std::string display_;
  std::shared_ptr<media::CaptureWorker> worker_;
  std::shared_ptr<HostVideo> video_;
  // There from the start, because follow_viewer() may name a display to it before take_turns() has
  // first run.
  std::shared_ptr<media::SessionMirror> mirror_ = std::make_shared<media::SessionMirror>();
  async::TaskGroup* tasks_ = nullptr;
  // Letting go of it gives up the turn.
  std::unique_ptr<MirrorTurns::Place> place_;  // once this connection shows pictures
};

}  // namespace zelto::peer
