/*
 * Keeps the sessions of a registration in order while its connection to the service comes and
 * goes. When the connection is lost, keep_usable_sessions drops what cannot go on and notes in
 * ended_sessions what the service must still hear. The lookups return pointers into main_session
 * or further_sessions, which hold only until one of these is changed.
 */
#include "registration/sessions/session_line.hpp"

#include <algorithm>
#include <chrono>

#include "registration/sessions/link_handover.hpp"

namespace zelto::registration {

void SessionLine::extend_permit(std::uint64_t expires_at, BootInstant now) const {
  permit.set(expires_at, now + std::chrono::seconds(899));
}

void SessionLine::send_away(const session::command::RemoveColleague& end, BootInstant since) {
  if (!end.viewer) return;
  // Without a main session, or with another one there by now, no farewell can be named, so the
  // viewer is noted without a session that told it.
  const bool has_failed = !main_session || main_session->peer_id != end.session;
  sent_away.add(*end.viewer, has_failed ? std::nullopt : main_session->farewell(), since);
  sent_away.add_returning(since);
}

void SessionLine::keep_usable_sessions(BootInstant now, bool may_go_on) {
  // This has side effects, so it must run once for each record, as std::erase_if does. With
  // may_go_on false no record is even asked whether it is usable.
  const auto is_over = [&](PeerSessionRecord& record) {
    if (may_go_on && keep_peer_session_if_usable(record)) return false;
    if (record.is_host) sent_away.note_lost(record.peer_connection_id, now);
    const bool was_question = !record.consent_at;
    if (was_question) ended_sessions.push_back({record.session_id(), record.peer_id, now});
    return true;
  };
  if (main_session && is_over(*main_session)) main_session.reset();
  std::erase_if(further_sessions, is_over);
  for (RepeatedRequest& repeated : ask_again_queue) {
    // The exchange empties given_up, so a second loss of the line does not note the same session
    // twice.
    if (const auto session = std::exchange(repeated.given_up, std::nullopt)) {
      ended_sessions.push_back({*session, {}, now});
    }
  }
  kept_since = now;
}

std::vector<Uuid> SessionLine::session_ids() const {
  std::vector<Uuid> ids;
  if (main_session) ids.push_back(main_session->peer_id);
  for (const PeerSessionRecord& record : further_sessions) ids.push_back(record.peer_id);
  for (const RepeatedRequest& repeated : ask_again_queue) ids.push_back(repeated.request.entry);
  return ids;
}

PeerSessionRecord* SessionLine::find_session_by_connection(const Uuid& id) {
  if (main_session && main_session->is_called(id)) return &*main_session;
  const auto found =
      std::ranges::find_if(further_sessions, [&](const PeerSessionRecord& record) { return record.is_called(id); });
  return found == further_sessions.end() ? nullptr : &*found;
}

PeerSessionRecord* SessionLine::find_connection(const LinkId& session_id) {
  PeerSessionRecord* found = find_session_by_connection(session_id);
  // The search accepts either id, so the present one is compared again here.
  return found != nullptr && found->session_id() == session_id ? found : nullptr;
}

}  // namespace zelto::registration
