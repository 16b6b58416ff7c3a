#include "peer/session/mirror_turns.hpp"

namespace zelto::peer {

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
