#pragma once

#include <map>
#include <optional>
#include <vector>

#include "base/secret.hpp"
#include "registration/sessions/peer_session_record.hpp"
#include "registration/sessions/sent_away.hpp"
#include "session/session_permit.hpp"

namespace zelto::registration {

/// How the person asked for a session.
struct RememberedRequest {
  std::optional<SecretText> code;
  bool unattended = false;
};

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

  /// By the number that was called. A session whose host goes away is asked for again in the same way.
  std::map<std::uint32_t, RememberedRequest> remembered_codes;

  /// Sessions whose host went away are asked for again, also over the next line to the service.
  struct RepeatedRequest {
    session::command::Request request;
    BootInstant since;
    std::optional<BootInstant> repeated_at;
    std::optional<LinkId> given_up = {};  // the last session with it, as long as the service may not know of its end
    bool has_host_left = false;  // perhaps because somebody there has sent this viewer away, as only the old line tells
  };
  std::vector<RepeatedRequest> ask_again_queue;
  std::map<std::uint32_t, BootInstant> ask_again_since;  // by the number that is called

  /// Those that this computer has hosted. Something of their connections may still be there.
  std::vector<Uuid> hosted_sessions;

  /// Those that are over here, while the other side has still to notice it or to say why. Then the service is told.
  struct EndedSession {
    LinkId session;
    Uuid peer_id;
    BootInstant close_at;
  };
  std::vector<EndedSession> ended_sessions;

  SentAway sent_away;
  BootInstant kept_since;  // when the connection to the service was lost

  bool is_empty() const { return !main_session && further_sessions.empty(); }

  /// Somebody here ends a session that this computer hosts, so its viewer may not come back by itself. Only this word
  /// says so: sessions end for many other reasons. It counts whatever has become of the session since.
  void send_away(const session::command::RemoveColleague& end, BootInstant since);

  /// The computer's ticket holds until then, so its sessions may go on.
  void extend_permit(std::uint64_t expires_at, BootInstant now) const;

  /// Ends what cannot go on without the service, which is told later of the questions that nobody will answer any more,
  /// and once more of the sessions that are asked for again.
  void keep_usable_sessions(BootInstant now, bool may_go_on);

  /// Of all that stay open, also of those that are asked for again.
  std::vector<Uuid> session_ids() const;

  /// By either of its ids. The main session comes first.
  PeerSessionRecord* find_session_by_connection(const Uuid& id);

  /// The session whose present connection has this id. What concerns an earlier one must not reach it.
  PeerSessionRecord* find_connection(const LinkId& session_id);
};

}  // namespace zelto::registration
