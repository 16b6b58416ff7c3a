#include "registration/registration_state.hpp"

#include <algorithm>

namespace zelto::registration {

std::optional<PeerSessionRecord> RegistrationState::take_session(const Uuid& session_id) {
  std::optional<PeerSessionRecord> taken;
  if (line.main_session && line.main_session->session_id() == session_id) {
    taken = std::exchange(line.main_session, std::nullopt);
  } else {
    const auto found = std::ranges::find(line.further_sessions, session_id, &PeerSessionRecord::session_id);
    if (found == line.further_sessions.end()) return std::nullopt;
    taken = std::move(*found);
    line.further_sessions.erase(found);
  }
  const BootInstant time = now().instant;
  recent_session_ids.remember(taken->session_id(), time);
  if (taken->peer_id != taken->session_id()) recent_session_ids.remember(taken->peer_id, time);
  return taken;
}

}  // namespace zelto::registration
