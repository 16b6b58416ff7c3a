#include "session/engine_shared_state.hpp"

namespace zelto::session {

std::optional<ActiveSession> EngineSharedState::find_active_session(const Uuid& id) {
  if (stopping.is_raised()) return std::nullopt;
  if (SessionEntry* entry = find_session_entry(sessions, id)) {
    return session_entry_is_active(*entry) ? std::optional<ActiveSession>({*entry, entry->link}) : std::nullopt;
  }
  const bool runs = status.session == id && status.phase == Phase::active && !link.has_stopped_media();
  return runs ? std::optional<ActiveSession>({status, link}) : std::nullopt;
}

std::optional<ActiveSession> EngineSharedState::find_viewed_session(const Uuid& id) {
  const auto found = find_active_session(id);
  return found && &found->link == &link && status.sharing ? std::nullopt : found;
}

void EngineSharedState::end_registration(std::string_view message) {
  commands = {};
  if (video) video->close_video_delivery();
  video.reset();
  link.close();
  link = {};
  linked_session.reset();
  close_all_sessions(sessions, message);
}

void EngineSharedState::follow_session_change() {
  if (status.session == linked_session) return;
  linked_session = status.session;

  link.close_queues();
  if (link.media_stop) link.media_stop->raise();
  link.media_stop.reset();
  if (video) video->reset_video_delivery();
  status.revoke_grants();
  status.peer_features.clear();
  if (status.session) return;

  if (link.stop) link.stop->raise();
  link.stop.reset();
  link.session.reset();
  link.renewal_not_before.reset();
  status.colleagues.clear();
  status.join_request.reset();
  status.consent.reset();
  status.joined_session = status.switched = status.unattended_session = status.sharing = false;
}

}  // namespace zelto::session
