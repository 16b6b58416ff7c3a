#include "registration/session_line.hpp"

#include <algorithm>

namespace zelto::registration {

PeerSessionRecord* SessionLine::find_session_by_connection(const Uuid& id) {
  if (main_session && main_session->is_called(id)) return &*main_session;
  const auto found =
      std::ranges::find_if(further_sessions, [&](const PeerSessionRecord& record) { return record.is_called(id); });
  return found == further_sessions.end() ? nullptr : &*found;
}

PeerSessionRecord* SessionLine::find_connection(const Uuid& session_id) {
  PeerSessionRecord* found = find_session_by_connection(session_id);
  return found != nullptr && found->session_id() == session_id ? found : nullptr;
}

}  // namespace zelto::registration
