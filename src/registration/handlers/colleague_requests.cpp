/*
 * Answers requests from others to see the session that this computer hosts. Both entrances first
 * check the running session, the room left and the requester's identity, and send a plain no if
 * anything is missing. What passes becomes a record derived from the main session. It is either
 * let in at once, if the computer is unattended, or kept among the colleagues as a question until
 * the person decides. show_colleagues then publishes the list together with the first open
 * question.
 */
#include "registration/handlers/colleagues.hpp"

#include <algorithm>

#include "registration/sessions/peer_identity.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;

// Counts open questions as well as colleagues already let in: with 63 records one more fits, with
// 64 the request is refused.
constexpr std::size_t most_colleagues = 64;

async::Awaitable<> answer(RegistrationState& state, Uuid session, bool accept) {
  co_await state.send(wire::client::Decide{session, accept});
}

/// The session that this computer hosts, while it runs.
const PeerSessionRecord* running_session(const RegistrationState& state) {
  // The pointer leads into the line's main session, so callers read what they need from it before
  // they first suspend.
  const auto& main = state.line.main_session;
  return main && main->is_carried() && !main->is_stopped() ? &*main : nullptr;
}

// One connection may be here only once, so a second request from the same connection is refused
// while its first is still open or running.
bool has_room_for(const RegistrationState& state, std::uint32_t connection) {
  const auto& colleagues = state.colleague_sessions;
  return colleagues.size() < most_colleagues &&
         std::ranges::find(colleagues, connection, &PeerSessionRecord::peer_connection_id) == colleagues.end();
}

/// Sees what the technician sees, and nothing more is allowed yet.
PeerSessionRecord colleague_record(const server::Consent& request, const PublicKey& key, const PeerSessionRecord& main,
                                   BootInstant now) {
  // `joined` ties the colleague to this very session; once the main session has another peer_id,
  // the colleague is ended. Source and confirm are taken over, while accept and control wait for a
  // decision.
  return {.peer_id = request.session,
          .peer_connection_id = request.requester_connection,
          .is_host = true,
          .is_colleague = true,
          .joined = main.peer_id,
          .grants = {.session = request.session, .source = main.grants.source, .confirm = main.grants.confirm},
          .verified_peer = key,
          .peer_ticket = request.requester_identity,
          .started_at = now,
          .linked_at = now,
          .link = {request.session, now}};
}

/// Lets the colleague in without a question, as the technician came in. Otherwise the answer is no.
async::Awaitable<> admit_unattended(RegistrationState& state, PeerSessionRecord record, bool control) {
  const Uuid session = record.peer_id;
  bool is_unattended = false;
  // Both flags belong to the shared state and are read together inside the update. The setting
  // alone is not enough: the present session must be an unattended one, too.
  co_await state.update([&](EngineSharedState& shared) {
    is_unattended = shared.status.unattended_enabled && shared.status.unattended_session;
  });
  if (!is_unattended) co_return co_await answer(state, session, false);
  // Marks the question as settled before the record joins the list, so show_colleagues does not
  // put it to the person.
  record.consent = Consent::accepted;
  record.consent_at = state.now().instant;
  record.grants.accept = true;
  record.grants.control = control;
  co_await answer(state, session, true);
  state.colleague_sessions.push_back(std::move(record));
  co_await show_colleagues(state);
}

}  // namespace

async::Awaitable<> handle_joining_colleague(RegistrationState& state, server::Consent request) {
  // The caller must pass only requests that carry `joining`, since it is read without a check.
  const wire::Joining& joining = *request.joining;
  const PeerSessionRecord* main = running_session(state);
  // The invitation must name the running session and come from its own viewer, and the viewer
  // cannot invite its own connection.
  const bool is_invited = main != nullptr && main->is_called(joining.session) &&
                          main->peer_connection_id == joining.inviter_connection &&
                          request.requester_connection != joining.inviter_connection;
  // A question to a person is refused on a device whose ticket has the startup_host_ticket
  // version; an unattended request passes with any version.
  const bool is_taken = request.unattended || state.device.ticket.version != wire::startup_host_ticket;
  // The identity is verified only after the cheaper checks pass. Every failed check ends in the
  // same empty key, so the requester gets the same no.
  const auto key = is_invited && is_taken && has_room_for(state, request.requester_connection)
                       ? verified_key(request, state.device)
                       : std::nullopt;
  if (!key) co_return co_await answer(state, request.session, false);

  PeerSessionRecord record = colleague_record(request, *key, *main, state.now().instant);
  if (request.unattended) {
    // Control needs both sides: if it is asked for but the main session lacks it, the colleague
    // only watches.
    co_return co_await admit_unattended(state, std::move(record), joining.control && main->grants.control);
  }
  // A filled join_request, together with consent still asking, is what makes show_colleagues treat
  // the record as a question.
  record.join_request = {.session = request.session,
                         .connection = request.requester_connection,
                         .inviter_connection = joining.inviter_connection,
                         .control = joining.control,
                         .unattended = false};
  state.colleague_sessions.push_back(std::move(record));
  co_await show_colleagues(state);
}

async::Awaitable<> handle_second_viewer(RegistrationState& state, server::Consent request) {
  const PeerSessionRecord* main = running_session(state);
  // Nobody has invited this viewer, so only an unattended request is taken, and never from the
  // connection that is already the main viewer.
  const bool may_come = main != nullptr && request.unattended &&
                        request.requester_connection != main->peer_connection_id &&
                        has_room_for(state, request.requester_connection);
  const auto key = may_come ? verified_key(request, state.device) : std::nullopt;
  if (!key) co_return co_await answer(state, request.session, false);
  co_await admit_unattended(state, colleague_record(request, *key, *main, state.now().instant), main->grants.control);
}

async::Awaitable<> show_colleagues(RegistrationState& state) {
  const auto& colleagues = state.colleague_sessions;
  const auto asks = [](const PeerSessionRecord& record) {
    return record.consent == Consent::asking && record.join_request;
  };
  // New records are added at the end, so the first match is the oldest question. Once it is
  // settled the next one takes its place, and with none left the shown question is cleared.
  const auto first = std::ranges::find_if(colleagues, asks);
  co_await state.update([&](EngineSharedState& shared) {
    shared.status.colleagues = summarize_session_states(colleagues);
    shared.status.join_request = first == colleagues.end() ? std::nullopt : first->join_request;
  });
}

}  // namespace zelto::registration
