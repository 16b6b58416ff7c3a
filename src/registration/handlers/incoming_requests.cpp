/*
 * Decides what becomes of a request from somebody who wants to connect to this computer. The last
 * handle sorts requests into joining colleagues, side switches, second viewers and plain ones. A
 * plain request or a switch is checked first, then put into line.main_session and shown by
 * ask_person, and finally either left to the person or accepted through accept_without_asking.
 * Unattended requests need a Visit, which allow_visit works out from the shared status at that
 * moment. What fails a check is declined by a message to the service.
 */
#include "async/blocking.hpp"
#include "media/display_selection.hpp"
#include "registration/handlers.hpp"
#include "registration/handlers/colleagues.hpp"
#include "registration/sessions/peer_identity.hpp"
#include "registration/sessions/session_entries.hpp"
#include "session/requests/invitation_answer.hpp"
#include "session/requests/unattended_sharing.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::EngineStatus;
using session::Phase;
using session::UnattendedDisplay;

// The dispatching handle is no coroutine itself and has to return something that can be awaited
// even when there is nothing to do.
async::Awaitable<> ignore() {
  co_return;
}

async::Awaitable<> decline(RegistrationState& state, Uuid session) {
  co_await state.send(wire::client::Decide{session, false});
}

async::Awaitable<std::optional<std::string>> first_display(const RegistrationState& state) {
  auto display =
      co_await async::blocking([seat = state.registration.core.seat] { return media::first_display_id(*seat); });
  // The test display counts as no display, so nobody is let in unseen to look at it.
  if (display == session::test_display) display.reset();
  co_return display;
}

/// What somebody gets to see who comes without the person here being asked.
struct Visit {
  Admission admission;
  UnattendedDisplay display;
};

/// Nothing when that is not allowed. The service does not say whether somebody had a password.
async::Awaitable<std::optional<Visit>> allow_visit(RegistrationState& state) {
  Admission admission = Admission::person;
  std::optional<UnattendedDisplay> choice;
  co_await state.update([&](EngineSharedState& shared) {
    // The order matters: when a code is required and unattended access is on as well, the latter
    // wins.
    if (shared.status.code_required) admission = Admission::password;
    if (shared.status.unattended_enabled) admission = Admission::unattended_access;
    choice = shared.status.unattended_display;
  });
  if (admission == Admission::person) co_return std::nullopt;
  // A chosen display brings its own control setting. Without a choice, or with the test display
  // chosen, the first real display is shown with control; if there is none either, the visit is
  // not allowed.
  if (choice && choice->display != session::test_display) co_return Visit{admission, *choice};
  const auto first = co_await first_display(state);
  co_return first ? std::optional(Visit{admission, {*first, true}}) : std::nullopt;
}

/// Whether this computer takes such requests at all.
bool takes_request(const RegistrationState& state, bool is_unattended) {
  const bool is_support_host = std::holds_alternative<mode::SupportHost>(state.registration.mode);
  // Looked at before the ticket version, so a support host takes attended requests only, even with
  // a startup ticket. A startup host takes unattended ones only, and other computers take both.
  if (is_support_host) return !is_unattended;
  return is_unattended || state.device.ticket.version != wire::startup_host_ticket;
}

// The link starts out with the same id as the peer session. Admission is left at its default, so
// callers have to set it when nobody is to be asked.
PeerSessionRecord host_record(const server::Consent& request, const PublicKey& key, BootInstant now) {
  return {.peer_id = request.session,
          .peer_connection_id = request.requester_connection,
          .is_host = true,
          .verified_peer = key,
          .peer_ticket = request.requester_identity,
          .started_at = now,
          .linked_at = now,
          .link = {request.session, now}};
}

/// Shows the request to the person. Without an account the requester stays unnamed.
async::Awaitable<> ask_person(RegistrationState& state, PeerSessionRecord record, std::optional<Uuid> account,
                              const char* question) {
  // The record is moved into the line before anything is awaited, and the rest reads it there
  // because the parameter has been emptied.
  state.line.main_session = std::move(record);
  const std::uint32_t peer = state.line.main_session->peer_connection_id;
  const bool is_unattended = state.line.main_session->admission != Admission::person;
  co_await bind_session_record(state.registration, *state.line.main_session);
  co_await state.update([&](EngineSharedState& shared) {
    EngineStatus& status = shared.status;
    status.phase = Phase::incoming;
    status.message = question;
    status.peer = peer;
    status.requester = account;
    status.sharing = true;
    status.unattended_session = is_unattended;
  });
}

/// Whoever comes without a question may do everything.
session::Decision unattended_decision(const Uuid& session, const UnattendedDisplay& display) {
  // Control follows the setting of the display; the other permissions are granted outright.
  return {.session = session,
          .accept = true,
          .source = display.display,
          .confirm = true,
          .control = display.control,
          .clipboard = true,
          .files = true,
          .chat = true,
          .recording = true};
}

/// Answers as the person would. False when that is not possible any more.
async::Awaitable<bool> accept_without_asking(const RegistrationState& state, session::Decision decision) {
  try {
    co_await decide_invitation(state.registration.core, std::move(decision));
    co_return true;
  } catch (const EngineError&) {
    co_return false;
  }
}

// Verifies the requester, settles whether a visit is allowed and only then shows the request, so
// that a declined one never takes up the line. An unattended request is shown too before it is
// accepted on the person's behalf.
async::Awaitable<> handle_request(RegistrationState& state, server::Consent request) {
  // Sent ahead of the decision so that relay details can arrive while the request is open, but
  // only if the service has announced it and there is room for another early one.
  if (state.service_early_ice && state.relay_requests.has_room_for_early()) {
    co_await state.send(wire::client::Ice{request.session});
    state.relay_requests.mark_early(request.session, state.now().instant);
  }
  const auto key = verified_key(request, state.device);
  // No key means that the identity in the request could not be verified for this device.
  if (!key || !takes_request(state, request.unattended)) co_return co_await decline(state, request.session);

  PeerSessionRecord record = host_record(request, *key, state.now().instant);
  std::optional<Visit> visit;
  if (request.unattended) {
    visit = co_await allow_visit(state);
    if (!visit) co_return co_await decline(state, request.session);
    record.admission = visit->admission;
  }
  co_await ask_person(state, std::move(record), request.requester,
                      "Incoming request: choose a source and Accept or Reject");
  if (!visit || co_await accept_without_asking(state, unattended_decision(request.session, visit->display))) co_return;
  // The acceptance did not go through, so the service is told, the record leaves the line and the
  // status returns to ready.
  co_await decline(state, request.session);
  state.take_session(request.session);
  co_await state.update([](EngineSharedState& shared) {
    show_ready(shared.status, "Invitation rejected locally; ready for a new connection");
  });
}

/// Whether the switch is one that this computer has asked for.
bool take_own_switch(RegistrationState& state, const wire::SwitchedFrom& from) {
  // A switch by the other side leaves pending_switch alone. One by this computer uses it up, even
  // if it turns out to name a different session.
  if (from.by != state.device.enrollment.connection_id) return false;
  const auto asked = std::exchange(state.pending_switch, std::nullopt);
  return asked && asked->session == from.previous;
}

/// What the person here has agreed to already, by an earlier decision or by asking for the switch.
async::Awaitable<std::optional<session::Decision>> known_decision(const RegistrationState& state,
                                                                  std::optional<session::Decision> earlier,
                                                                  bool is_own_wish, Uuid session) {
  // The earlier decision is reused with the new session id. Otherwise only the person's own wish
  // for the switch counts, and it shows the first display without asking for control. Without
  // either, the person has to choose.
  if (earlier) {
    earlier->session = session;
    earlier->accept = true;
    co_return earlier;
  }
  const auto display = is_own_wish ? co_await first_display(state) : std::nullopt;
  if (!display) co_return std::nullopt;
  co_return session::Decision{.session = session, .accept = true, .source = *display, .confirm = true};
}

async::Awaitable<> handle_side_switch(RegistrationState& state, server::Consent request) {
  // Taken out before any check, so one context serves one request, even a declined one.
  const auto context = std::exchange(state.switch_context, std::nullopt);
  const bool fits =
      context && context->fits(request.switched->previous, request.requester_connection, state.now().instant);
  const bool is_free = state.line.is_empty() && state.pending_requests.size() == 0;
  bool is_known = false;
  // The request has to fit the previous session, the line has to be idle, and the identity has to
  // yield the very key that the peer had before. A failed verification leaves is_known false and
  // ends in a refusal.
  if (fits && is_free && request.requester_identity) {
    try {
      is_known = verify_switched_side_identity(*request.requester_identity, request.requester_connection,
                                               context->peer_ticket, state.device.authority_keys) == context->peer_key;
    } catch (const EngineError&) {
    }
  }
  if (!is_known) co_return co_await decline(state, request.session);

  const bool is_own_wish = take_own_switch(state, *request.switched);
  PeerSessionRecord record = host_record(request, context->peer_key, state.now().instant);
  record.switched_sides = true;
  // Flips with each switch: after the first it is true, after a second it is false again.
  record.switched = !context->switched;
  std::optional<session::Decision> earlier = context->grants;
  // Grants given by a person carry over. Those from an unattended visit are dropped and worked out
  // anew from what is allowed now, and if that is not enough the person is asked.
  if (earlier && context->admission != Admission::person) {
    earlier.reset();
    const auto visit = co_await allow_visit(state);
    // What let the viewer in may have been turned off since, and a password that is wanted now proves nothing.
    if (visit && visit->admission >= context->admission) {
      earlier = unattended_decision(request.session, visit->display);
      record.admission = visit->admission;
    }
  }
  co_await ask_person(state, std::move(record), std::nullopt,
                      "The other side asks to switch sides: they would see this screen. Accept or Reject");
  auto decision = co_await known_decision(state, std::move(earlier), is_own_wish, request.session);
  // Without a decision the request stays open for the person. If the acceptance fails it stays
  // open as well, and only the message changes.
  if (!decision || co_await accept_without_asking(state, std::move(*decision))) co_return;
  co_await state.update(
      [](EngineSharedState& shared) { shared.status.message = "Choose what to show, then Accept to switch sides"; });
}

}  // namespace

// The order decides: a request that joins a session goes to the colleague handler even while a
// main session exists, and a side switch is judged before the check for a second viewer. The
// chosen coroutine takes the request by value, because the parameter here is gone once this
// function returns.
async::Awaitable<> handle(RegistrationState& state, server::Consent request) {
  // Said twice, or late: an answer would end the session that it began.
  if (state.knows_session(request.session)) return ignore();
  // Applies to unattended requests only; an attended one from the same connection still reaches
  // the person.
  if (request.unattended && state.line.sent_away.includes(request.requester_connection, state.now().instant)) {
    return decline(state, request.session);
  }
  if (request.joining) return handle_joining_colleague(state, std::move(request));
  if (request.switched) return handle_side_switch(state, std::move(request));
  if (state.line.main_session) return handle_second_viewer(state, std::move(request));
  return handle_request(state, std::move(request));
}

}  // namespace zelto::registration
