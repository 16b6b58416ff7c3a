#include "session/view/engine_shared_state.hpp"

namespace zelto::session {

std::optional<SessionPlace> EngineSharedState::find_session(const Uuid& id) {
  if (SessionEntry* const entry = find_session_entry(sessions, id)) {
    return SessionPlace{*entry, *entry, entry->link, entry};
  }
  return status.session == id ? std::optional<SessionPlace>({status, status, link, nullptr}) : std::nullopt;
}

std::optional<SessionPlace> EngineSharedState::find_active_session(const Uuid& id) {
  const auto found = find_session(id);
  const bool runs = found && !stopping.is_raised() && found->view.phase == Phase::active && !found->link.is_stopped();
  return runs ? found : std::nullopt;
}

SessionEntry* EngineSharedState::find_watched_session(const Uuid& id) {
  const auto found = find_active_session(id);
  return found ? found->watched : nullptr;
}

void EngineSharedState::end_registration(std::string_view message) {
  commands = {};
  link.close();
  link = {};
  linked_session.reset();
  close_all_sessions(sessions, message);
}

void EngineSharedState::follow_session_change() {
  if (status.session == linked_session) return;
  linked_session = status.session;

  link.close_queues();
  if (link.stop) link.stop->raise();
  link.stop.reset();
  status.revoke_grants();
  status.peer_features.clear();
  if (status.session) return;

  link.session.reset();
  link.renewal_not_before.reset();
  status.colleagues.clear();
  status.join_request.reset();
  status.consent.reset();
  status.joined_session = status.switched = status.unattended_session = status.sharing = false;
}

}  // namespace zelto::session
