/*
 * Holds the state of a feed that relays frames encoded elsewhere, with source_, sender_ and
 * control_ empty until prepare(), set_track() and set_control() fill them. Key frame requests and
 * reports go to sender_, so they may come only after set_track().
 */
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "media/session_mirror.hpp"
#include "peer/session/host_feed.hpp"
#include "peer/video/video_sender.hpp"

namespace zelto::peer {

/// Shows a colleague what the technician sees, without a second capture and encoder.
class MirroredScreen : public HostFeed, public std::enable_shared_from_this<MirroredScreen> {
public:
  MirroredScreen(std::shared_ptr<media::SessionMirrors> mirrors, std::string display)
      : mirrors_(std::move(mirrors)), display_(std::move(display)) {}

  async::Awaitable<> prepare() override;
  const std::string& display() const override { return display_; }
  // Size and profile go unused because the frames arrive already encoded.
  void start(async::TaskGroup& tasks, VideoSize /*most*/, bool /*high_profile*/) override { tasks_ = &tasks; }
  void set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) override;
  void set_control(std::shared_ptr<ControlLink> control) override;
  void on_keyframe_request() override;
  void on_report(const wire::VideoReport& report) override { sender_->on_report(report); }

private:
  async::Awaitable<> run();
  async::Awaitable<> send(const media::MirrorFrame& frame);
  async::Awaitable<> send_idle_notice();
  void ask_for_key_frame();

  const std::shared_ptr<media::SessionMirrors> mirrors_;
  const std::string display_;
  std::optional<media::SessionMirror::Receiver> source_;
  std::optional<VideoSender> sender_;
  std::shared_ptr<ControlLink> control_;
  async::TaskGroup* tasks_ = nullptr;

  // True from the start, since a viewer can't decode anything before its first key frame.
  bool needs_key_frame_ = true;
  Instant next_request_{};  // everybody who watches gets the key frame that one of them needs
  // Counts from construction: if set_control() comes more than a second later, the first deadline
  // has already passed.
  Instant last_sign_of_life_ = SteadyClock::now();
};

}  // namespace zelto::peer
