/*
 * Works out which open question an error answer from the connection service belongs to, and
 * settles that one. The error carries a code but no subject, so the handler tries the open
 * questions in a fixed order: held sessions, connection requests, an invitation, a side switch,
 * then relay leases and the authorization renewal. Taking a question usually clears its marker in
 * the shared registration state, so that the next refusal reaches the next question. A refusal
 * that fits nothing ends the registration with an exception, except for busy, which makes this
 * side pause.
 */
#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "platform/log.hpp"
#include "registration/handlers.hpp"
#include "registration/handlers/colleagues.hpp"
#include "registration/sessions/failed_renewal.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::SessionEntry;
using wire::ServiceErrorCode;

// A record that still holds its binding counts as waiting for relays; the handler uses this test
// for further sessions and for colleagues alike.
bool waits_for_lease(const PeerSessionRecord& record) {
  return record.binding.has_value();
}

constexpr const char* no_relay = "The relay service is unavailable; screen sharing has not started";

// Only busy depends on has_sessions, because with sessions open the cause may be the plan's limit
// instead of the remote device. A code without a case gives an empty text.
const char* text_for_request(ServiceErrorCode code, bool has_sessions) {
  switch (code) {
    case ServiceErrorCode::forbidden:
      return "Connection request denied. Check the device’s company access and one-time password, then try again.";
    case ServiceErrorCode::busy:
      return has_sessions ? "No new session could be started: that computer is busy, or your company's plan allows no "
                            "more sessions at the same time than you have open now. End one of your sessions or ask "
                            "your administrator about the plan, then try again."
                          : "The remote device is busy. Wait for its current request or session to finish, then try "
                            "again.";
    case ServiceErrorCode::unavailable:
      return "The remote device is not available to you. Ask the other person to make their computer available. If it "
             "is online, your account may not be assigned to that device’s company: check Manage devices and company.";
    case ServiceErrorCode::invalid:
      return "The connection request was invalid. Check the ID and one-time password, then try again.";
  }
  return "";
}

const char* text_for_invitation(ServiceErrorCode code) {
  if (code == ServiceErrorCode::busy) return "No more colleagues can join this session right now";
  if (code == ServiceErrorCode::unavailable) {
    return "The computer you are helping cannot receive colleagues (it needs a newer Zelto Remote)";
  }
  return "The invitation could not be sent";
}

const char* text_for_side_switch(ServiceErrorCode code) {
  if (code == ServiceErrorCode::busy) return "Sides cannot be switched while a colleague is connected";
  if (code == ServiceErrorCode::unavailable) return "The other side needs a newer Zelto Remote to switch sides";
  return "Sides could not be switched";
}

/// A computer that nobody has set up for visits may have somebody sitting at it.
async::Awaitable<> ask_person_instead(RegistrationState& state, PendingRequest request) {
  // Copied now, because the request is moved into pending_requests before the entry is looked up.
  const Uuid entry = request.entry;
  // With this cleared, a second unavailable fails the test for asking the person in refuse_request
  // and ends the attempt, so the two functions cannot go round in a loop.
  request.unattended = false;
  request.sent_at = state.now().instant;
  state.line.remembered_codes[request.target].unattended = false;
  co_await state.send(wire::client::Request{request.target});
  state.pending_requests.prepare(std::move(request));
  co_await state.update([&](EngineSharedState& shared) {
    SessionEntry* found = find_session_entry(shared.sessions, entry);
    // The entry may have gone by the time the update runs; the request has been sent again all the
    // same.
    if (found == nullptr) return;
    found->phase = session::Phase::outgoing;
    found->message = "This computer is not set up for unattended access; asking the person there";
    found->unattended_session = false;
    found->unattended_refused = true;
  });
}

// Unavailable is turned into a question to the person only for an unattended request that does not
// join, was not cancelled and is not being asked again. Other refusals fail the entry with a text,
// unless it is being asked again: then nothing is shown here.
async::Awaitable<> refuse_request(RegistrationState& state, PendingRequest request, ServiceErrorCode code) {
  const bool is_asked_again = state.is_asking_again(request.entry);
  const bool may_ask_person = request.unattended && !request.joins && !request.cancelled && !is_asked_again;
  if (code == ServiceErrorCode::unavailable && may_ask_person) {
    co_return co_await ask_person_instead(state, std::move(request));
  }
  if (is_asked_again) co_return;
  co_await fail_outgoing_session(state.registration, request.entry,
                                 text_for_request(code, !state.line.further_sessions.empty()));
}

/// The relays of a session that is not accepted yet can be asked for once more after that.
async::Awaitable<bool> forget_early_lease(RegistrationState& state) {
  // Taking the session also removes its mark, so one refusal settles one early request. Without
  // such a request the result is false and the caller goes on to the next candidate.
  const auto session = state.relay_requests.take_refused();
  if (!session) co_return false;
  const PeerSessionRecord* record = state.line.find_connection(*session);
  // A binding means that the session can use relays now, so the lease is queued and requested at
  // once. Without one the request is just dropped, but the refusal still counts as explained.
  if (record != nullptr && record->binding) {
    state.relay_requests.enqueue(*session);
    co_await request_queued_leases(state);
  }
  co_return true;
}

/// True when the service refuses to take up a session that has ended here meanwhile. It answers in the order in which
/// it was asked.
bool take_refused_resumption(RegistrationState& state) {
  const BootInstant now = state.now().instant;
  const auto& held = state.resumed_sessions;
  const auto ended = std::ranges::find_if(state.ended_while_held, [&](const auto& session) {
    // An ended session fits if its answer can still be due and it was asked about before the
    // oldest one still held. With an ended session asked 2s ago and a held one 1s ago, the refusal
    // belongs to the ended one; with equal times it goes to the held one.
    return now - session.asked_at < session.longest_wait && (held.empty() || session.asked_at < held.front().asked_at);
  });
  if (ended == state.ended_while_held.end()) return false;
  state.ended_while_held.erase(ended);
  return true;
}

/// True for a refusal of something that this side has given up by now.
bool is_outdated(RegistrationState& state, ServiceErrorCode code) {
  const BootInstant now = state.now().instant;
  if (code == ServiceErrorCode::forbidden) {
    return state.local_stop_at && now - *state.local_stop_at < 15s;
  }
  return code == ServiceErrorCode::invalid && state.line.is_empty() && state.ready_at && now - *state.ready_at < 15s;
}

/// The service has too much to do. It gets some rest from what can wait.
void back_off(RegistrationState& state) {
  // Read before the last line doubles it, so this refusal waits for the old value. Starting from
  // 1s, refusals in a row pause for 1s, 2s, 4s and 4s again.
  const Duration pause = state.busy_backoff;
  const BootInstant now = state.now().instant;
  state.transports.wait_from(now);
  state.busy_until = now + pause;
  // One of these answers may not come, and nobody says which.
  for (auto& query : std::exchange(state.presence_queries, {})) state.later_queries.push_back({std::move(query)});
  platform::append_log_line("signaling", fmt::format("received Busy response from connection service; backing off {}s",
                                                     std::chrono::duration_cast<std::chrono::seconds>(pause).count()));
  state.busy_backoff = std::min<Duration>(pause * 2, 4s);
}

}  // namespace

/// The service does not say what it refuses: it is the first of these that is open.
async::Awaitable<> handle(RegistrationState& state, server::Error message) {
  const ServiceErrorCode code = message.code;
  // Must come before the held sessions: otherwise a refusal meant for a session that has already
  // ended here would end the oldest one that is still held.
  if (take_refused_resumption(state)) co_return;
  if (!state.resumed_sessions.empty()) {
    co_return co_await end_held_session(state, state.resumed_sessions.front().session,
                                        "The session ended while the connection service restarted");
  }
  if (auto request = state.pending_requests.take_oldest_sent()) {
    co_return co_await refuse_request(state, std::move(*request), code);
  }
  // The exchange clears the flag together with the test, so a second refusal is not taken for the
  // same invitation. The switch of sides below works the same way.
  if (std::exchange(state.invitation_pending, false)) {
    co_await state.update([&](EngineSharedState& shared) { shared.status.invite_message = text_for_invitation(code); });
    co_return;
  }
  if (const auto asked = std::exchange(state.pending_switch, std::nullopt)) {
    const PeerSessionRecord* record = state.line.find_session_by_connection(asked->session);
    co_await state.update([&](EngineSharedState& shared) {
      shared.status.message = text_for_side_switch(code);
      // The session may be gone, or have no place in the shared state. The general status message
      // is set in either case, and only the message at the session itself is left out.
      const auto place = record != nullptr ? shared.find_session(record->peer_id) : std::nullopt;
      if (!place) return;
      place->view.message = shared.status.message;
      if (place->watched != nullptr) place->watched->message_stays_until = SteadyClock::now() + 5s;
    });
    co_return;
  }
  // The order matters, as the evaluation stops at the first match. The check for outdated refusals
  // changes nothing and goes first, so such a refusal does not use up an early lease request or a
  // question about a prepared transport.
  if (is_outdated(state, code) || co_await forget_early_lease(state) || state.transports.take_refusal()) co_return;

  const auto& main = state.line.main_session;
  // While an authorization deadline is set, the refusal is charged to the renewal below, even if
  // the main session waits for its relays.
  if (main && main->binding && !state.authorization_deadline) {
    co_return co_await give_up_connection(state, main->session_id(), no_relay);
  }
  // The deadline is cleared before the exception leaves, so the same renewal cannot be refused
  // twice.
  if (std::exchange(state.authorization_deadline, std::nullopt)) {
    throw session_error_from_message("Device authorization renewal was refused; reconnecting");
  }
  const auto& sessions = state.line.further_sessions;
  // One refusal gives up one session, the first in the list that waits. Colleagues are looked at
  // only when no further session waits.
  const auto waiting = std::ranges::find_if(sessions, waits_for_lease);
  if (waiting != sessions.end()) co_return co_await give_up_connection(state, waiting->session_id(), no_relay);
  const auto& colleagues = state.colleague_sessions;
  const auto colleague = std::ranges::find_if(colleagues, waits_for_lease);
  if (colleague != colleagues.end()) co_return co_await stop_colleague(state, colleague->session_id(), no_relay);
  // A session that gets no new keys yet goes on, and asks again.
  const auto is_renewed = [](const PeerSessionRecord& record) { return record.renewal_attempted_at.has_value(); };
  // This holds for any code, so a busy that meets a session under renewal does not start a pause
  // either.
  if (std::ranges::any_of(sessions, is_renewed)) co_return;
  // Nothing open explains the refusal, so the two sides no longer agree on what was asked. Busy is
  // the exception, since it can be met by waiting.
  if (code != ServiceErrorCode::busy) {
    throw session_error_from_message("Connection service rejected an operation: " + wire::name_of(code));
  }
  back_off(state);
}

}  // namespace zelto::registration
