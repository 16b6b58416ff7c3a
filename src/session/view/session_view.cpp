#include "session/view/session_view.hpp"

#include <algorithm>

namespace zelto::session {

bool SessionView::peer_offers(std::string_view feature) const {
  return std::ranges::find(peer_features, feature) != peer_features.end();
}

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
