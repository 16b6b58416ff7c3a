#include "registration/sessions/session_line.hpp"

#include <algorithm>
#include <chrono>

#include "registration/sessions/link_handover.hpp"

namespace zelto::registration {

void SessionLine::extend_permit(std::uint64_t expires_at, BootInstant now) const {
  permit.set(expires_at, now + std::chrono::seconds(899));
}

void SessionLine::send_away(const PeerSessionRecord& record, BootInstant now, bool looks_like_failure) {
  if (!record.is_host || record.stop_requested) return;
  const bool may_ask_again = looks_like_failure && record.admission != Admission::person;
  sent_away.push_back({record.session_id(), record.peer_connection_id, now, may_ask_again});
  if (record.is_colleague) return;
  for (const auto& [colleague, since] : lost_colleagues) {
    if (now - since < std::chrono::minutes(1)) sent_away.push_back({record.session_id(), colleague, now, true});
  }
}

void SessionLine::send_away(const session::command::RemoveColleague& end, BootInstant now) {
  if (end.unseen_by) sent_away.push_back({LinkId(end.session), *end.unseen_by, now, true});
}

bool SessionLine::has_run_out(const PeerSessionRecord& record, const session::Moment& now) const {
  return !permit.is_current(now) || (record.peer_ticket && now.unix_time >= record.peer_ticket->expires_at);
}

void SessionLine::keep_usable_sessions(const session::Moment& now) {
  const auto is_over = [&](PeerSessionRecord& record) {
    if (keep_peer_session_if_usable(record)) return false;
    if (record.is_stopped() && !has_run_out(record, now)) send_away(record, now.instant);
    const bool was_question = !record.consent_at;
    if (was_question) ended_sessions.push_back({record.session_id(), record.peer_id, now.instant});
    return true;
  };
  if (main_session && is_over(*main_session)) main_session.reset();
  std::erase_if(further_sessions, is_over);
  kept_since = now.instant;
}

std::vector<Uuid> SessionLine::session_ids() const {
  std::vector<Uuid> ids;
  if (main_session) ids.push_back(main_session->peer_id);
  for (const PeerSessionRecord& record : further_sessions) ids.push_back(record.peer_id);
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
  return found != nullptr && found->session_id() == session_id ? found : nullptr;
}

}  // namespace zelto::registration
