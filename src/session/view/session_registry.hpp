#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "session/view/session_entry.hpp"

namespace zelto::session {

/// The remote sessions of this computer in the order in which they were asked for. An id finds a session by its own id
/// or by that of the connection service.
using SessionRegistry = std::vector<SessionEntry>;

/// Gives the new session's id. What it throws is JSON that tells the application why not.
Uuid open_outgoing_session(SessionRegistry& sessions, std::uint32_t connection);

SessionEntry* find_session_entry(SessionRegistry& sessions, const Uuid& id);
SessionEntry* find_session_by_consent_id(SessionRegistry& sessions, const Uuid& consent);

/// The first session that runs, else the first of all.
SessionEntry* find_active_session_entry(SessionRegistry& sessions);

std::optional<SessionEntry> remove_session_entry(SessionRegistry& sessions, const Uuid& id);

void close_sessions_except(SessionRegistry& sessions, std::span<const Uuid> kept, std::string_view message);
void close_all_sessions(SessionRegistry& sessions, std::string_view message);

}  // namespace zelto::session
