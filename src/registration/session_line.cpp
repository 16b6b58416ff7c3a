#include "registration/session_line.hpp"

#include <algorithm>

namespace zelto::registration {

PeerSessionRecord* SessionLine::find_session_by_connection(const Uuid& id) {
  if (main_session && main_session->is_called(id)) return &*main_session;
  const auto found =
      std::ranges::find_if(further_sessions, [&](const PeerSessionRecord& record) { return record.is_called(id); });
  return found == further_sessions.end() ? nullptr : &*found;
}

}  // namespace zelto::registration
