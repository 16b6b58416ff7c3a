#include "registration/registration_state.hpp"

#include <algorithm>

namespace zelto::registration {
namespace {

std::optional<PeerSessionRecord> take(std::vector<PeerSessionRecord>& records, const LinkId& session_id) {
  const auto found = std::ranges::find(records, session_id, &PeerSessionRecord::session_id);
  if (found == records.end()) return std::nullopt;
  std::optional<PeerSessionRecord> taken(std::move(*found));
  records.erase(found);
  return taken;
}

}  // namespace

bool RegistrationState::is_asking_again(const Uuid& entry) const {
  return std::ranges::any_of(line.ask_again_queue, [&](const SessionLine::RepeatedRequest& repeated) {
    return repeated.request.entry == entry;
  });
}

bool RegistrationState::is_held(const LinkId& session_id) const {
  return std::ranges::find(resumed_sessions, session_id, &Resumption::session) != resumed_sessions.end();
}

PeerSessionRecord* RegistrationState::find_connection(const LinkId& session_id) {
  if (PeerSessionRecord* record = line.find_connection(session_id)) return record;
  const auto found = std::ranges::find(colleague_sessions, session_id, &PeerSessionRecord::session_id);
  return found == colleague_sessions.end() ? nullptr : &*found;
}

bool RegistrationState::knows_session(const Uuid& id) {
  return line.find_session_by_connection(id) != nullptr || find_connection(LinkId(id)) != nullptr ||
         recent_session_ids.contains(id, now().instant);
}

std::optional<PeerSessionRecord> RegistrationState::take_session(const LinkId& session_id) {
  const bool is_main = line.main_session && line.main_session->session_id() == session_id;
  std::optional<PeerSessionRecord> taken =
      is_main ? std::exchange(line.main_session, std::nullopt) : take(line.further_sessions, session_id);
  if (taken) remember_ids(*taken);
  return taken;
}

std::optional<PeerSessionRecord> RegistrationState::take_colleague(const LinkId& session_id) {
  std::optional<PeerSessionRecord> taken = take(colleague_sessions, session_id);
  if (taken) remember_ids(*taken);
  return taken;
}

void RegistrationState::remember_ids(const PeerSessionRecord& record) {
  const BootInstant time = now().instant;
  recent_session_ids.remember(record.session_id(), time);
  if (record.peer_id != record.session_id()) recent_session_ids.remember(record.peer_id, time);
}

}  // namespace zelto::registration
