#pragma once

#include <optional>
#include <vector>

#include "registration/peer_session_record.hpp"
#include "session/session_permit.hpp"

namespace zelto::registration {

/// The sessions that a registration carries, also across its reconnects, and the permit under which they run. Whoever
/// drops the line ends them all.
struct SessionLine {
  SessionLine() = default;
  SessionLine(const SessionLine&) = delete;
  SessionLine& operator=(const SessionLine&) = delete;
  ~SessionLine() { permit.stop().raise(); }

  const session::SessionPermit permit;
  std::optional<PeerSessionRecord> main_session;    // the one that this computer hosts
  std::vector<PeerSessionRecord> further_sessions;  // those that it asked for, in their order

  /// Those that this computer has hosted. Something of their connections may still be there.
  std::vector<Uuid> hosted_sessions;

  bool is_empty() const { return !main_session && further_sessions.empty(); }

  /// By either of its ids. The main session comes first.
  PeerSessionRecord* find_session_by_connection(const Uuid& id);

  /// The session whose present connection has this id. What concerns an earlier one must not reach it.
  PeerSessionRecord* find_connection(const Uuid& session_id);
};

}  // namespace zelto::registration
