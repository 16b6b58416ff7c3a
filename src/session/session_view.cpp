#include "session/session_view.hpp"

namespace zelto::session {

void SessionView::revoke_grants() {
  control = control_pending = control_known = clipboard = files = recording_permitted = false;
}

bool SessionView::show_stopped() {
  if (phase != Phase::negotiating && phase != Phase::active) return false;
  phase = Phase::closing;
  message = "The session stopped; cleaning up the connection";
  revoke_grants();
  recording.reset();
  return true;
}

}  // namespace zelto::session
