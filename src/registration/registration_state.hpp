#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "account/account_authorization.hpp"
#include "registration/computer/service_connection.hpp"
#include "registration/computer/verified_device.hpp"
#include "registration/questions/errands.hpp"
#include "registration/questions/open_requests.hpp"
#include "registration/questions/prepared_transports.hpp"
#include "registration/questions/relay_requests.hpp"
#include "registration/registration.hpp"
#include "registration/sessions/recent_ids.hpp"
#include "registration/sessions/session_line.hpp"
#include "registration/sessions/side_switch.hpp"
#include "session/moment.hpp"
#include "session/view/status_update.hpp"

namespace zelto::registration {

/// Everything that one connection to the service keeps while it is registered. Only the main loop and the handlers that
/// it calls touch it, one after the other.
struct RegistrationState {
  const Registration& registration;
  SessionLine& line;
  ServiceConnection connection;
  VerifiedDevice device;
  std::optional<account::AccountAuthorization> authorization;  // of the signed-in person, in attended mode
  async::QueueReceiver<session::RegistrationCommand>& commands;
  Errands errands;

  // The registration itself.
  std::optional<BootInstant> ready_at;
  std::uint64_t authorization_expires_at = 0;         // seconds since 1970
  std::optional<BootInstant> authorization_deadline;  // by which a sent renewal has to be confirmed
  BootInstant authorization_renewed_at;
  BootInstant renewal_attempted_at;
  BootInstant pinged_at;

  /// A line may be dead for a while before anybody notices.
  struct SentResult {
    session::DepartedResult result;
    BootInstant sent_at;
  };
  std::optional<SentResult> sent_result;  // of a maintenance command, while the service may not have it

  // What the service can do, as it says itself.
  bool service_early_ice = false;
  bool service_prewarm = false;
  bool service_renew_again = false;

  bool wants_visits = false;                                // while nobody sits here, as the service was told
  bool has_withdrawn_code = false;                          // a one-time password that nobody here wants
  std::deque<std::vector<std::uint32_t>> presence_queries;  // not answered yet, in their order

  // Sessions. The main one and those that this computer asked for belong to the line.
  struct Resumption {
    static constexpr Duration longest_wait = std::chrono::seconds(20);
    LinkId session;
    BootInstant asked_at;
    std::optional<session::command::PeerEnded> ended = {};  // what its connection has said meanwhile
  };
  std::vector<Resumption> resumed_sessions;           // that the service has not taken up again yet
  std::vector<Resumption> ended_while_held;           // what has ended here before the service answered
  std::vector<PeerSessionRecord> colleague_sessions;  // of those who watch the main session
  RecentIds recent_session_ids;
  std::deque<wire::ServerMessage> held_messages;  // to be handled before the next one of the service

  // What the service has not answered yet. Its refusals do not say what they refuse.
  PendingRequests pending_requests;
  std::optional<BootInstant> answer_doubted_at;  // when the oldest of them had waited for long
  RelayRequests relay_requests;
  PreparedTransports transports;
  bool invitation_pending = false;  // of a colleague
  std::optional<PendingSwitch> pending_switch;
  std::optional<BootInstant> local_stop_at;  // when this side last ended something that the service may not know
  Duration busy_backoff = std::chrono::seconds(1);
  BootInstant busy_until;
  std::deque<session::command::QueryPresence> later_queries;  // wait until then

  KnownDevices known_devices;
  std::vector<session::Invitation> received_invitations;
  std::optional<SwitchContext> switch_context;

  session::Moment now() const { return session::moment_of(registration.core.account->clock); }

  /// Ends the run when this computer may not be registered any more.
  void check_permit() const {
    if (!line.permit.stop().is_raised()) return;
    throw session_error_from_message("Registration authorization expired; reconnecting");
  }

  /// Whether the computer of this entry of the list went away and is being asked again.
  bool is_asking_again(const Uuid& entry) const;

  /// Whether the service still has to take up again the session with this connection.
  bool is_held(const LinkId& session_id) const;

  /// The session whose present connection has this id, be it that of a colleague.
  PeerSessionRecord* find_connection(const LinkId& session_id);

  /// Whether such a session is there, or was until a moment ago.
  bool knows_session(const Uuid& id);

  /// Removes the main session or one that this computer asked for, by the id of its connection. What the service still
  /// says about it will be no surprise.
  std::optional<PeerSessionRecord> take_session(const LinkId& session_id);
  std::optional<PeerSessionRecord> take_colleague(const LinkId& session_id);

  /// Throws a `SessionError` when the message could not leave, which ends the run.
  async::Awaitable<> send(wire::ClientMessage message) { return send_service_message(connection, std::move(message)); }

  /// Changes what the application sees, unless this registration is no longer the present one.
  async::Awaitable<bool> update(std::function<void(session::EngineSharedState&)> change) const {
    return session::update_engine_status(registration.core, registration.generation, std::move(change));
  }

private:
  void remember_ids(const PeerSessionRecord& record);
};

}  // namespace zelto::registration
