#include "media/session_mirror.hpp"

#include <utility>

namespace zelto::media {
namespace {

/// True when the unit holds a picture that a decoder can begin with, or the parameters that go before one.
bool begins_a_stream(BytesView access_unit) {
  for (std::size_t i = 3; i < access_unit.size(); ++i) {
    const bool follows_start_code = access_unit[i - 3] == 0 && access_unit[i - 2] == 0 && access_unit[i - 1] == 1;
    if (follows_start_code && (access_unit[i] & 0x1D) == 5) return true;  // types 5 and 7
  }
  return false;
}

}  // namespace

void SessionMirror::mirror_encoded_frame(BytesView access_unit, Instant captured_at) {
  // What follows the end would push it out of the line before a slow watcher sees it.
  if (state_->is_closed || state_->receivers == 0) return;
  state_->frames.send(std::make_shared<const MirrorFrame>(
      MirrorFrame{SecretBytes(access_unit.begin(), access_unit.end()), captured_at, begins_a_stream(access_unit)}));
}

void SessionMirror::close() {
  if (!state_->is_closed.exchange(true)) state_->frames.send(nullptr);
}

SessionMirror::Receiver::Receiver(std::shared_ptr<State> state)
    : state_(std::move(state)), frames_(state_->frames.subscribe()) {
  ++state_->receivers;
  state_->keyframe_wanted.notify();
}

SessionMirror::Receiver::~Receiver() {
  if (state_) --state_->receivers;
}

std::optional<SessionMirror::Receiver::value_type> SessionMirror::Receiver::try_take() {
  auto taken = frames_.try_take();
  if (!taken) return std::nullopt;
  if (const auto* missed = std::get_if<async::Missed>(&*taken)) return value_type(*missed);
  SharedMirrorFrame frame = std::get<SharedMirrorFrame>(std::move(*taken));
  return frame ? value_type(std::move(frame)) : value_type(MirrorClosed{});
}

std::shared_ptr<SessionMirror> SessionMirrors::new_session_mirror() {
  const std::lock_guard lock(mutex_);
  return install_new_mirror();
}

std::shared_ptr<SessionMirror> SessionMirrors::acquire_session_mirror() {
  const std::lock_guard lock(mutex_);
  const auto mirror = current_.lock();
  if (!mirror) return install_new_mirror();
  mirror->state_->keyframe_wanted.notify();
  return mirror;
}

std::optional<SessionMirror::Receiver> SessionMirrors::subscribe_session_mirror() {
  const std::lock_guard lock(mutex_);
  const auto mirror = current_.lock();
  if (!mirror) return std::nullopt;
  return SessionMirror::Receiver(mirror->state_);
}

std::string SessionMirrors::shown_display() {
  const std::lock_guard lock(mutex_);
  const auto mirror = current_.lock();
  return mirror ? mirror->state_->display.get() : "";
}

std::shared_ptr<SessionMirror> SessionMirrors::install_new_mirror() {
  auto mirror = std::make_shared<SessionMirror>();
  if (const auto replaced = std::exchange(current_, mirror).lock()) replaced->close();
  return mirror;
}

}  // namespace zelto::media
