#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.hpp"

namespace zelto::session {

/// Whether an update may be installed, which restarts the application.
struct UpdateDecision {
  enum class Answer { go, busy, wait };

  Answer answer = Answer::go;
  std::uint64_t seconds_left = 0;  // of the wait
};

/// Holds updates back while somebody is in a session, and for two minutes after it, since people often come back.
class UpdateGate {
public:
  void note(bool session_is_live, BootInstant now) {
    if (session_is_live) last_live_ = now;
  }
  UpdateDecision decide(bool somebody_is_in_a_session, BootInstant now) const;

private:
  std::optional<BootInstant> last_live_;
};

// The gate of this process.

/// Call it again and again while a session lasts, so that the engines of other people on this computer hear of it too.
void note_session_state(bool session_is_live);

UpdateDecision update_install_gate(bool session_is_live);

}  // namespace zelto::session
