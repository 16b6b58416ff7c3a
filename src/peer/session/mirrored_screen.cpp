/*
 * Passes the encoded frames of a session's mirror on to one more viewer and fills pauses with idle
 * notices. The calls build on each other: prepare() subscribes, start() lends the task group,
 * set_track() makes the sender, and set_control() starts the loop that needs all three. Frames and
 * notices both push last_sign_of_life_ forward, from which the loop takes its next deadline.
 */
#include "peer/session/mirrored_screen.hpp"

#include <algorithm>
#include <chrono>

#include "async/race.hpp"
#include "base/error.hpp"
#include "base/overloaded.hpp"
#include "wire/control_words.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr Duration between_idle_notices = 1s;

}  // namespace

async::Awaitable<> MirroredScreen::prepare() {
  source_.emplace(require(mirrors_->subscribe_session_mirror(), "The first technician's session has ended"));
  co_return;
}

void MirroredScreen::set_track(std::shared_ptr<VideoTrack> track, std::shared_ptr<const wire::SessionConsent> consent) {
  sender_.emplace(std::move(track), std::move(consent));
}

void MirroredScreen::set_control(std::shared_ptr<ControlLink> control) {
  control_ = std::move(control);
  source_->request_keyframe();
  tasks_->start(shared_from_this(), &MirroredScreen::run);
}

void MirroredScreen::on_keyframe_request() {
  sender_->on_keyframe_request();
  ask_for_key_frame();
}

async::Awaitable<> MirroredScreen::run() {
  while (true) {
    sender_->on_silence();
    auto ready = co_await async::race(*source_, async::at(last_sign_of_life_ + between_idle_notices));
    if (auto* const news = std::get_if<0>(&ready)) {
      require(!std::holds_alternative<media::MirrorClosed>(*news), "The first technician's session has ended");
      if (const auto* const frame = std::get_if<media::SharedMirrorFrame>(news)) co_await send(**frame);
      // Frames after a gap build on pictures that were never sent, so send() drops them until a
      // key frame comes.
      if (std::holds_alternative<async::Missed>(*news)) ask_for_key_frame();
    } else {
      // On a still screen no frame reaches send() to renew a request that was held back, so the
      // pause does it.
      if (needs_key_frame_) ask_for_key_frame();
      co_await send_idle_notice();
    }
  }
}

async::Awaitable<> MirroredScreen::send(const media::MirrorFrame& frame) {
  if (needs_key_frame_ && !frame.is_keyframe) {
    if (SteadyClock::now() >= next_request_) ask_for_key_frame();
    co_return;
  }
  needs_key_frame_ = false;
  // The time that this send takes sets the wait before the next request: 0.5 s gives 1.5 s, 0.2 s
  // gives the minimum of 1 s.
  const Instant start = SteadyClock::now();
  co_await sender_->send(frame.access_unit, frame.captured_at, frame.is_keyframe);
  last_sign_of_life_ = SteadyClock::now();
  // On a line that hardly carries one key frame after the other, the technician should not have to watch them, too.
  if (frame.is_keyframe) next_request_ = last_sign_of_life_ + std::max<Duration>(1s, 3 * (last_sign_of_life_ - start));
}

async::Awaitable<> MirroredScreen::send_idle_notice() {
  const async::Sent sent = co_await control_->send(as_bytes(wire::idle_notice));
  require(sent != async::Sent::closed, "Video idle notification failed");
  require(sent != async::Sent::full, "Video idle notification timed out");
  last_sign_of_life_ = SteadyClock::now();
}

// The need is noted even when the request is held back, so that send() or the next pause can make
// it later.
void MirroredScreen::ask_for_key_frame() {
  needs_key_frame_ = true;
  const Instant now = SteadyClock::now();
  if (now < next_request_) return;
  next_request_ = now + 1s;
  source_->request_keyframe();
}

}  // namespace zelto::peer
