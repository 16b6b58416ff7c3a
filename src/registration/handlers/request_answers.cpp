/*
 * Turns messages of the service into sessions in which this computer is the viewer, and keeps the
 * invitations it has received. An answer to a request is paired with the oldest question sent, a
 * switch of sides with the stored switch context. Either way a PeerSessionRecord is filled in,
 * bound to a session entry and only then added to further_sessions. When the binding fails, the
 * session is closed at the service and its entry gets a message. Invitations, pending switches and
 * switch contexts are cleared by forget_old_invitations() once their time is over.
 */
#include <algorithm>
#include <chrono>

#include "registration/handlers.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::SessionEntry;

// Holds for each of two lists, the one in RegistrationState and the one in the shared status. A
// fifth invitation pushes out the oldest, which stands at the front.
constexpr std::size_t most_invitations = 4;

// One instant serves as start and as link time, so the age of the session and that of its
// connection run from the same moment.
PeerSessionRecord viewer_record(const LinkId& session, std::uint32_t host, BootInstant now) {
  return {.peer_id = session, .peer_connection_id = host, .started_at = now, .linked_at = now, .link = {session, now}};
}

/// Before the session is accepted, so that its relays are there by then.
async::Awaitable<> request_early_lease(RegistrationState& state, LinkId session) {
  // Each of these conditions is enough to skip the request, and the session goes on without it.
  // The mark follows the send, so a send that throws leaves none.
  if (!state.service_early_ice || !state.relay_requests.has_room_for_early() || state.transports.reserved()) co_return;
  co_await state.send(wire::client::Ice{session});
  state.relay_requests.mark_early(session, state.now().instant);
}

// The context has to accept the previous session, the host and the present time. Nothing else may
// be going on either: one session in the line or one pending request is enough to refuse.
bool can_switch_to(const RegistrationState& state, const server::Switched& message) {
  return state.switch_context && state.switch_context->fits(message.previous, message.host, state.now().instant) &&
         state.line.is_empty() && state.pending_requests.size() == 0;
}

/// A place in the list for the computer that was the viewer. Throws when there is none.
async::Awaitable<Uuid> open_switched_session(RegistrationState& state, std::uint32_t host) {
  Uuid entry;
  const bool is_current =
      co_await state.update([&](EngineSharedState& shared) { entry = open_outgoing_session(shared.sessions, host); });
  require(is_current, "The connection was cancelled");
  co_return entry;
}

}  // namespace

async::Awaitable<> handle(RegistrationState& state, server::Requested message) {
  // The service may say it twice, or answer a request that a refusal of something else was taken for.
  if (state.line.find_session_by_connection(message.session) != nullptr) co_return;
  // The message is not asked which request it answers, so this relies on mark_sent() being called
  // in the order in which the questions went out.
  const auto request = state.pending_requests.take_oldest_sent();
  if (!request) co_return co_await close_unwanted(state, message.session);

  const BootInstant now = state.now().instant;
  PeerSessionRecord record = viewer_record(message.session, request->target, now);
  record.is_colleague = request->joins;
  // The key is handed over with mark_sent(), so a request that counts as sent has one.
  record.verified_peer = *request->device_key;
  bool is_wanted = !request->cancelled;
  if (is_wanted) {
    // The handler below only sets a flag, as C++ allows no co_await inside a catch block. Closing
    // the session has to wait until after it.
    try {
      co_await bind_session_record(state.registration, record, request->entry);
    } catch (const EngineError&) {
      is_wanted = false;  // the person has closed it
    }
  }
  if (!is_wanted) {
    co_await close_unwanted(state, message.session);
    co_return co_await fail_outgoing_session(state.registration, request->entry,
                                             "Request cancelled; ready for a new connection");
  }
  state.line.further_sessions.push_back(std::move(record));
  if (!request->joins) co_await request_early_lease(state, message.session);
}

async::Awaitable<> handle(RegistrationState& state, server::Invited message) {
  // The lifetime is cut to 300 seconds: an expires_in of 3600 gives 300 seconds from now, one of
  // 60 stays 60.
  const session::Invitation invitation{.invitation = message.invitation,
                                       .host = message.host,
                                       .inviter = message.inviter,
                                       .inviter_connection = message.inviter_connection,
                                       .control = message.control,
                                       .unattended = message.unattended,
                                       .expires_at = unix_seconds() + std::min<std::uint64_t>(message.expires_in, 300)};
  const auto add = [&](std::vector<session::Invitation>& invitations) {
    if (invitations.size() >= most_invitations) invitations.erase(invitations.begin());
    invitations.push_back(invitation);
  };
  add(state.received_invitations);
  co_await state.update([&](EngineSharedState& shared) { add(shared.status.invitations); });
}

async::Awaitable<> handle(RegistrationState& state, server::InviteStatus message) {
  state.invitation_pending = false;
  co_await state.update([&](EngineSharedState& shared) {
    shared.status.invite_message = message.delivered == 0
                                       ? "Your colleague is not online in Zelto Remote right now"
                                       : "Invitation sent: your colleague joins when they accept and the person at the "
                                         "computer allows it";
  });
}

async::Awaitable<> handle(RegistrationState& state, server::Switched message) {
  if (!can_switch_to(state, message)) co_return co_await close_unwanted(state, message.session);
  // Used up here, whether or not the switch succeeds below.
  state.pending_switch.reset();
  const SwitchContext& context = *state.switch_context;
  PeerSessionRecord record = viewer_record(message.session, message.host, state.now().instant);
  record.switched_sides = true;
  // Turns over with each switch: true after the first one, false again after the switch back.
  record.switched = !context.switched;
  // The other side has asked for this session, so it does not come back as an earlier one would.
  if (record.switched) state.line.remembered_codes.erase(message.host);
  // What is needed from the context is copied before the first co_await below, since the state may
  // change during the wait.
  record.admission = context.admission;
  record.verified_peer = context.peer_key;
  record.peer_ticket = context.peer_ticket;

  // Stays empty when no place could be opened, so that only an entry that exists is failed below.
  std::optional<Uuid> entry;
  bool is_open = true;
  try {
    entry = co_await open_switched_session(state, message.host);
    co_await bind_session_record(state.registration, record, entry);
  } catch (const EngineError&) {
    is_open = false;
  }
  if (!is_open) {
    if (entry) co_await fail_outgoing_session(state.registration, *entry, "Sides could not be switched");
    co_return co_await close_unwanted(state, message.session);
  }
  state.line.further_sessions.push_back(std::move(record));
  co_await state.update([&](EngineSharedState& shared) {
    SessionEntry* found = find_session_entry(shared.sessions, *entry);
    if (found != nullptr) found->message = "Switching sides: waiting for the other computer's picture";
  });
}

// Invitations run by unix seconds and count as old from the very second in expires_at. The two
// switch times are measured in boot instants instead.
async::Awaitable<> forget_old_invitations(RegistrationState& state) {
  const session::Moment now = state.now();
  const auto is_old = [now = unix_seconds()](const session::Invitation& each) { return each.expires_at <= now; };
  if (std::erase_if(state.received_invitations, is_old) > 0) {
    co_await state.update([&](EngineSharedState& shared) { std::erase_if(shared.status.invitations, is_old); });
  }
  if (state.pending_switch && now.instant - state.pending_switch->asked_at >= 30s) state.pending_switch.reset();
  // The context stays while there is a session in the line, however old it is. Past 120 seconds it
  // goes at the first call that finds the line empty.
  if (state.switch_context && state.line.is_empty() && now.instant - state.switch_context->since >= 120s) {
    state.switch_context.reset();
  }
}

}  // namespace zelto::registration
