/*
 * Carries out what the person at this computer decides about sessions and colleagues. Each answer,
 * invitation or switch first looks up its record and does nothing if that is gone or no longer in
 * the right state. Local state is changed before the message to the service is sent, because the
 * handler may be suspended while sending. Removing somebody reaches furthest: it ends the
 * connection, stops further attempts to reach that computer and sends colleagues away.
 */
#include <algorithm>
#include <chrono>

#include "registration/handlers.hpp"
#include "registration/handlers/colleagues.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::Phase;
using session::SessionEntry;

/// Whether the person's answer still counts. Otherwise the request ends as time goes by.
bool takes_decision(const PeerSessionRecord& record, bool accept, BootInstant now) {
  // A request that has already been stopped can still be declined, but no longer accepted.
  if (accept && record.is_stopped()) return false;
  // An answer after 89 s counts; from 90 s on it is ignored.
  return record.consent == Consent::asking && now - record.started_at < 90s;
}

async::Awaitable<> accept(RegistrationState& state, PeerSessionRecord& record, session::Decision decision) {
  // Set before anything is sent, so a second answer that arrives meanwhile no longer finds the
  // record asking.
  record.consent = Consent::accepted;
  record.consent_at = state.now().instant;
  record.grants = std::move(decision);
  state.line.sent_away.note_welcome(record.peer_connection_id);
  co_await state.send(wire::client::Decide{record.session_id(), true});
  co_await state.update([](EngineSharedState& shared) {
    shared.status.phase = Phase::negotiating;
    shared.status.message = "Accepted; authenticating the remote transport";
  });
}

async::Awaitable<> decline(RegistrationState& state, LinkId session) {
  // The id is passed by value because the record it came from leaves the line here.
  const auto record = state.take_session(session);
  co_await state.send(wire::client::Decide{session, false});
  co_await state.update([](EngineSharedState& shared) {
    show_ready(shared.status, "Invitation rejected locally; ready for a new connection");
  });
}

/// Whatever waits for the session's computer, so that it does not come back by itself.
async::Awaitable<> stop_asking(RegistrationState& state, Uuid session) {
  // Stands in if no entry is found, so that requests queued under the session's own id are still
  // cancelled.
  Uuid entry = session;
  bool waits = false;
  co_await state.update([&](EngineSharedState& shared) {
    const SessionEntry* found = find_session_entry(shared.sessions, session);
    if (found == nullptr) return;
    entry = found->id;
    waits = found->reconnecting || found->reconnect_failed;
    // A remembered code is what lets an unattended computer be asked again, so it has to go. The
    // entry is only valid inside this update, which is why the code is erased here.
    state.line.remembered_codes.erase(found->peer);
  });
  state.pending_requests.cancel(entry);
  const auto removed =
      std::erase_if(state.line.ask_again_queue, [&](const auto& repeated) { return repeated.request.entry == entry; });
  // Nothing more to do if no question was queued and the entry either was not waiting or still has
  // a connection. An entry whose reconnecting failed has neither question nor connection, so it
  // goes on and is closed below.
  if (removed == 0 && (!waits || state.line.find_session_by_connection(session) != nullptr)) co_return;

  co_await fail_outgoing_session(state.registration, entry, "Session ended");
  co_await state.update([&](EngineSharedState& shared) {
    // Worked out anew, since other computers may still be asked. The ready message appears only
    // when none is and no session is left.
    shared.status.reconnecting = is_reconnecting(state);
    shared.status.reconnect_failed = false;
    if (!is_reconnecting(state) && state.line.is_empty()) show_ready(shared.status, "Session ended");
  });
}

}  // namespace

async::Awaitable<> handle(RegistrationState& state, command::Decide command) {
  auto& main = state.line.main_session;
  const bool accepts = command.decision.accept;
  // Once the connection is launched, an answer comes too late to change anything.
  if (!main || main->session_id() != command.decision.session || main->is_launched()) co_return;
  if (!takes_decision(*main, accepts, state.now().instant)) co_return;
  if (accepts) {
    co_await accept(state, *main, std::move(command.decision));
  } else {
    co_await decline(state, main->session_id());
  }
}

async::Awaitable<> handle(RegistrationState& state, command::DecideJoin command) {
  const auto found = std::ranges::find(state.colleague_sessions, command.request, &PeerSessionRecord::session_id);
  if (found == state.colleague_sessions.end() || found->consent != Consent::asking) co_return;
  const auto& main = state.line.main_session;
  // A yes without a running main session is treated as a no, as there would be nothing to join.
  // The consent is still asking at this point, so end_colleague turns the question down.
  if (!command.accept || !main || !main->is_carried()) co_return co_await end_colleague(state, command.request);

  const BootInstant now = state.now().instant;
  found->consent = Consent::accepted;
  found->consent_at = now;
  found->grants.accept = true;
  found->grants.source = main->grants.source;
  found->grants.confirm = main->grants.confirm;
  // Control needs the main session's confirm as well as the person's choice: without confirm the
  // colleague only watches, whatever was chosen.
  found->grants.control = main->grants.confirm && command.control;
  state.local_stop_at = now;
  co_await state.send(wire::client::Decide{command.request, true});
  co_await show_colleagues(state);
}

async::Awaitable<> handle(RegistrationState& state, command::InviteColleague command) {
  // Only these sessions are searched, so an invitation for the session hosted in main_session has
  // no effect.
  const auto& sessions = state.line.further_sessions;
  const auto found = std::ranges::find_if(sessions, [&](const PeerSessionRecord& record) {
    return record.is_called(command.session) && record.is_carried();
  });
  if (found == sessions.end()) co_return;
  state.invitation_pending = true;
  co_await state.send(wire::client::Invite{found->session_id(), command.user, command.device, command.control});
}

async::Awaitable<> handle(RegistrationState& state, command::SwitchSides command) {
  const PeerSessionRecord* record = state.line.find_session_by_connection(command.session);
  // Counts hosted and viewed sessions together: a main session alone gives 1 and may switch, while
  // one more beside it gives 2 and the command is ignored.
  const bool is_only_one = state.line.further_sessions.size() + (state.line.main_session ? 1 : 0) == 1;
  if (record == nullptr || !is_only_one || !state.colleague_sessions.empty()) co_return;
  if (!record->is_launched() || record->is_stopped()) co_return;
  // Noted before sending, so the pending switch is already in place when the service answers.
  state.pending_switch = {record->session_id(), state.now().instant};
  co_await state.send(wire::client::SwitchSides{record->session_id()});
}

async::Awaitable<> handle(RegistrationState& state, command::RemoveColleague command) {
  const BootInstant now = state.now().instant;
  state.line.send_away(command, now);
  // Colleagues are only noted here, not ended. If the viewer goes, those who joined the session
  // are noted as well, and watch_colleagues ends them once the main session is over.
  for (const PeerSessionRecord& colleague : state.colleague_sessions) {
    const bool goes_too = command.viewer && colleague.joined == command.session;
    if (!goes_too && colleague.session_id() != command.session) continue;
    state.line.sent_away.add(colleague.peer_connection_id, colleague.farewell(), now);
  }
  if (PeerSessionRecord* record = state.line.find_session_by_connection(command.session)) {
    co_await stop_session(state, *record);
  }
  // Runs even when no connection was found, because a session that is only waiting to be reached
  // again has an entry but no connection. It follows the stop so that a connection just ended is
  // not taken for a running one.
  co_await stop_asking(state, command.session);
  // Has an effect only if the id belongs to a colleague; for any other session nothing is found.
  co_await end_colleague(state, command.session);
}

}  // namespace zelto::registration
