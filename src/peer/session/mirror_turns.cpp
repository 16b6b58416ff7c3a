#include "peer/session/mirror_turns.hpp"

#include <utility>

namespace zelto::peer {

std::unique_ptr<MirrorTurns::Place> MirrorTurns::enter(const std::shared_ptr<MirrorTurns>& line) {
  const std::lock_guard lock(line->mutex_);
  const std::uint64_t number = ++line->last_number_;
  line->line_.push_back(number);
  line->turn_.set(number);
  return std::make_unique<Place>(line, number);
}

void MirrorTurns::leave(std::uint64_t number) {
  const std::lock_guard lock(mutex_);
  std::erase(line_, number);
  turn_.set(line_.empty() ? 0 : line_.back());
}

std::shared_ptr<media::SessionMirror> MirrorTurns::mirror(media::SessionMirrors& mirrors) {
  const std::lock_guard lock(mutex_);
  if (!mirror_) mirror_ = mirrors.new_session_mirror();
  return mirror_;
}

void MirrorTurns::close() {
  std::shared_ptr<media::SessionMirror> mirror;  // goes when the lock is free again
  const std::lock_guard lock(mutex_);
  mirror.swap(mirror_);
}

}  // namespace zelto::peer
