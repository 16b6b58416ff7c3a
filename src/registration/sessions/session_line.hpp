#pragma once

#include <map>
#include <optional>
#include <vector>

#include "base/secret.hpp"
#include "registration/sessions/peer_session_record.hpp"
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

  /// Those that this computer has hosted. Something of their connections may still be there.
  std::vector<Uuid> hosted_sessions;

  /// Those that are over here, while the other side has still to notice it or to say why. Then the service is told.
  struct EndedSession {
    LinkId session;
    Uuid peer_id;
    BootInstant close_at;
  };
  std::vector<EndedSession> ended_sessions;

  /// Viewers that somebody here has sent away, until the service has told them.
  struct SentAway {
    LinkId session;
    std::uint32_t viewer;
    BootInstant since;
    bool may_ask_again = false;  // by itself: it was told too late, or before it saw anything
  };
  std::vector<SentAway> sent_away;
  BootInstant kept_since;  // when the connection to the service was lost

  /// Whose connections broke or went with that one, and when. They ask again for a minute, unless they are back.
  std::map<std::uint32_t, BootInstant> lost_colleagues;

  bool is_empty() const { return !main_session && further_sessions.empty(); }

  /// Somebody here ends a session that this computer hosts, so its viewer may not come back by itself. One that
  /// takes the end for a failure asks once more, unless a person had to let it in.
  void send_away(const PeerSessionRecord& record, BootInstant now, bool looks_like_failure = false);

  /// Notes this word for the end whatever has become of the session since: until it sees the screen, a viewer takes the
  /// end for a failure.
  void send_away(const session::command::RemoveColleague& end, BootInstant now);

  /// The computer's ticket holds until then, so its sessions may go on.
  void extend_permit(std::uint64_t expires_at, BootInstant now) const;

  /// Whether the session ends because this computer's authorization or that of the viewer has run out, perhaps while
  /// this computer slept. Then nobody here has sent the viewer away.
  bool has_run_out(const PeerSessionRecord& record, const session::Moment& now) const;

  /// Ends what cannot go on without the service, which is told later of the questions that nobody will answer any more.
  void keep_usable_sessions(const session::Moment& now);

  std::vector<Uuid> session_ids() const;

  /// By either of its ids. The main session comes first.
  PeerSessionRecord* find_session_by_connection(const Uuid& id);

  /// The session whose present connection has this id. What concerns an earlier one must not reach it.
  PeerSessionRecord* find_connection(const LinkId& session_id);
};

}  // namespace zelto::registration
