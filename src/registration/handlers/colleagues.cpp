/*
 * Carries each colleague's connection from the accepted request to its end. handle_one finds the
 * record that a server message names and lets the matching take() do the step; an error thrown
 * there stops that colleague alone. Identities must be verified before a relay lease or signals
 * are accepted, and the lease launches the connection. Afterwards the shown list is refreshed and
 * queued leases are requested. Apart from messages, watch_colleagues ends those whose time or main
 * session is over.
 */
#include <algorithm>

#include "base/overloaded.hpp"
#include "registration/diagnostic_line.hpp"
#include "registration/handlers.hpp"
#include "registration/handlers/colleagues.hpp"
#include "registration/questions/relay_lease.hpp"
#include "registration/sessions/connection_launch.hpp"
#include "registration/sessions/peer_identity.hpp"
#include "registration/sessions/session_end.hpp"

namespace zelto::registration {
namespace {

constexpr const char* queue_overflow = "Colleague signaling queue overflowed";

// What goes wrong with a colleague is thrown as `EngineError` and ends that colleague only.

/// A colleague may see the screen once both identities and the person's consent are sound.
void admit(RegistrationState& state, PeerSessionRecord& record, SessionProof proof) {
  const BootInstant now = state.now().instant;
  // Comes first on purpose: if the verification throws, no session is begun and no relay is asked
  // for.
  record.binding = verify_colleague_identity(record, proof, now, state.device.ticket, state.device.enrollment.identity,
                                             state.device.authority_keys);
  // A replaced connection passes through here again, but its session has already begun and goes
  // on.
  if (!record.session) begin_session(state, record);
  // This only queues the request; handle_one sends what is queued once the step is done.
  state.relay_requests.enqueue(record.session_id());
}

void take(RegistrationState& state, PeerSessionRecord& record, const server::Accepted& message) {
  require(message.controller_identity && message.host_identity, "The colleague's session has no signed identities");
  admit(state, record, {message.session, message.nonce, *message.controller_identity, *message.host_identity});
}

/// The new connection takes the place of the present one, which ends at once.
void take(RegistrationState& state, PeerSessionRecord& record, const server::Restarted& message) {
  // With an unchanged id the link is kept and only the identities are checked again.
  if (message.session != record.session_id()) {
    require(record.is_launched() && !record.is_stopped(), "Unexpected colleague transport replacement");
    const BootInstant now = state.now().instant;
    // Set before the stop is raised, so that whoever reacts to the stop already finds it. Both
    // flags belong to the old link and must be set before that link is replaced below.
    record.link.flags.hold_end.set(true);
    record.link.flags.stop.raise();
    // Has to happen before the link changes, because session_id() names the new connection
    // afterwards.
    state.recent_session_ids.remember(record.session_id(), now);
    record.link = PeerLink{message.session, now};
    record.stop_requested = false;
    // The old proof was for the old connection. Without this, a failed verification below would
    // leave it in place for the new one.
    record.binding.reset();
    record.linked_at = now;
    record.consent_at = now;
  }
  admit(state, record, {message.session, message.nonce, message.controller_identity, message.host_identity});
}

void take(RegistrationState& state, PeerSessionRecord& record, const server::Ice& message) {
  // A lease fits only between verification and launch. One that comes too early or a second time
  // throws, and so ends the colleague.
  const bool is_expected = !record.is_launched() && record.binding;
  require(is_expected && is_sound_relay_lease(message.lease, state.now().unix_time, state.authorization_expires_at),
          "Invalid relay configuration for the colleague");
  state.registration.core.peers->launch_colleague_connection(prepare_connection(state, record, message.lease));
}

void take(RegistrationState& state, PeerSessionRecord& record, const server::PeerRenewed& message) {
  const wire::DeviceTicket& ticket = message.identity;
  constexpr const char* changed = "The colleague's account or device changed";
  // Compares with the ticket held so far, so a renewal can extend an identity but never exchange
  // it.
  require(record.peer_ticket && identity_matches_expected(ticket, *record.peer_ticket), changed);
  try {
    verify_requester_identity(ticket, record.peer_connection_id, state.device.enrollment.identity, true,
                              state.device.authority_keys);
  } catch (const EngineError&) {
    // Whatever the verification objects to, the diagnostic line gives the same reason as a
    // mismatch above.
    throw EngineError(changed);
  }
  // A renewal that is older in either respect is ignored without an error. If the present ticket
  // runs from 100 to 200, one from 110 to 190 changes nothing.
  if (ticket.issued_at < record.peer_ticket->issued_at || ticket.expires_at < record.peer_ticket->expires_at) return;
  record.set_peer_ticket(ticket);
}

void take(RegistrationState&, PeerSessionRecord& record, const server::Signal& message) {
  if (record.is_stopped()) return;
  if (record.is_launched()) {
    // A lost signal could leave the negotiation stuck, so a full queue ends the colleague instead
    // of dropping the message.
    require(record.link.signals.try_send(message.payload) == async::Sent::yes, queue_overflow);
    return;
  }
  // Before the launch there is no queue to send to, so signals wait in the record, up to a limit
  // and only once the identities are verified.
  require(record.binding && record.pending_signals.size() < most_pending_signals,
          "Colleague media negotiation is unavailable");
  record.pending_signals.push_back(message.payload);
}

/// Nothing is left to be said.
void take(RegistrationState& state, PeerSessionRecord& record, const server::Closed&) {
  record.request_peer_stop();
  // Destroys the record, so `record` must not be used after this line.
  state.take_colleague(record.session_id());
}

template <class Message>
const Uuid& connection_of(const Message& message) {
  return message.session;
}
// The record still carries the old id when this message arrives, so it is found by `previous`;
// looking for the new id would find nothing.
const Uuid& connection_of(const server::Restarted& message) {
  return message.previous;
}

template <class Message>
async::Awaitable<bool> handle_one(RegistrationState& state, const Message& message) {
  const auto found =
      std::ranges::find(state.colleague_sessions, connection_of(message), &PeerSessionRecord::session_id);
  // False tells the caller that the message does not belong to a colleague.
  if (found == state.colleague_sessions.end()) co_return false;
  // The text is kept for later because a coroutine cannot suspend inside a catch block.
  std::optional<std::string> failure;
  try {
    take(state, *found, message);
  } catch (const EngineError& error) {
    failure = error.what();
  }
  // The record still exists here, as only a closing message removes it and that leaves no failure.
  // If a replacement failed halfway, session_id() already gives the new id, which is the one to
  // stop.
  if (failure) co_await stop_colleague(state, found->session_id(), std::move(*failure));
  co_await show_colleagues(state);
  co_await request_queued_leases(state);
  co_return true;
}

/// Those who have to go as time goes by.
std::vector<Uuid> colleagues_to_end(const RegistrationState& state) {
  const auto& main = state.line.main_session;
  // While its end is only announced, the colleagues still have to be noted as sent away.
  const bool is_hosting = main && !main->stop_requested;
  // Ids are collected first, since ending a colleague changes the list that is walked here.
  std::vector<Uuid> ending;
  for (const PeerSessionRecord& record : state.colleague_sessions) {
    const bool is_stopped = record.is_stopped() && !record.is_launched();
    // Without a main session the first half is already true, so `main` is not read when it is
    // empty.
    const bool is_over = !is_hosting || main->peer_id != record.joined;  // somebody else may be here by now
    if (is_over || is_stopped || record.waits_too_long(state.now().instant)) ending.push_back(record.session_id());
  }
  return ending;
}

}  // namespace

async::Awaitable<bool> handle_colleague_message(RegistrationState& state, const wire::ServerMessage& message) {
  // std::visit needs the same return type from every branch, so other messages get a coroutine
  // that just yields false.
  const auto none = []() -> async::Awaitable<bool> { co_return false; };
  return std::visit(
      Overloaded{[&](const server::Accepted& m) { return handle_one(state, m); },
                 [&](const server::Restarted& m) { return handle_one(state, m); },
                 [&](const server::Ice& m) { return handle_one(state, m); },
                 [&](const server::PeerRenewed& m) { return handle_one(state, m); },
                 [&](const server::Signal& m) { return handle_one(state, m); },
                 [&](const server::Closed& m) { return handle_one(state, m); }, [&](const auto&) { return none(); }},
      message);
}

async::Awaitable<> stop_colleague(RegistrationState& state, LinkId session, std::string reason) {
  // Taking the record out before suspending means that a second call for the same session finds
  // nothing and returns.
  auto record = state.take_colleague(session);
  if (!record) co_return;
  co_await stop_session(state, *record);
  print_diagnostic_line("colleague session stopped: " + reason);
  co_await show_colleagues(state);
}

async::Awaitable<> end_colleague(RegistrationState& state, Uuid session) {
  auto record = state.take_colleague(LinkId(session));
  if (!record) co_return;
  // The last argument tells whether the question was still open, which separates turning it down
  // from ending a colleague already let in.
  co_await withdraw_session(state, *record, record->consent == Consent::asking);
  co_await show_colleagues(state);
}

async::Awaitable<> watch_colleagues(RegistrationState& state) {
  // The list is fixed before the first one is ended; an id that has gone in the meantime is simply
  // not found.
  for (const Uuid& session : colleagues_to_end(state)) co_await end_colleague(state, session);
}

}  // namespace zelto::registration
