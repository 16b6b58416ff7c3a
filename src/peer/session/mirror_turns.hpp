#pragma once

#include <memory>
#include <mutex>

#include "media/session_mirror.hpp"
#include "session/connection/connection_turns.hpp"

namespace zelto::peer {

/// Where colleagues watch the session of a technician. It is the same one for all connections of that session, which
/// publish there one at a time: the newest. A part of the session.
class MirrorTurns : public session::ConnectionTurns {
public:
  /// The mirror, made anew in `mirrors` when the session has none yet.
  std::shared_ptr<media::SessionMirror> mirror(media::SessionMirrors& mirrors);

  /// The session has ended, and so it has for those who watch.
  void close();

private:
  std::mutex mutex_;
  std::shared_ptr<media::SessionMirror> mirror_;
};

}  // namespace zelto::peer
