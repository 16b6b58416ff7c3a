#include "session/view/engine_status.hpp"

#include <utility>

namespace zelto::session {

void apply_session_entry_to_status(EngineStatus& status, const SessionSnapshot& session) {
  static_cast<SessionView&>(status) = session;
  status.peer = session.peer;
  status.password_session = session.password_session;
  status.sharing = false;
  status.connection_path = session.connection_path;
  status.connection_protocol = session.connection_protocol;
  status.rtt_ms = session.rtt_ms;
  status.bitrate_kbps = session.bitrate_kbps;
  status.video_stalled = session.video_stalled;
}

void settle_unattended_status(EngineStatus& status, bool enabled) {
  const auto pending = std::exchange(status.unattended_pending, std::nullopt);
  if (pending == UnattendedChange::disabling_after_enable) {
    status.unattended_pending = UnattendedChange::disabling;
    return;
  }
  status.unattended_enabled = pending == UnattendedChange::enabling && enabled && status.unattended_display;
  if (!status.unattended_enabled) status.unattended_display.reset();
}

}  // namespace zelto::session
