/*
 * Carries out the local commands to request or join a session, and asks again for sessions that
 * were lost. A command first gets a place in pending_requests. Then the key of the target is
 * needed, from known_devices or from a lookup that runs as an errand and hands back a step to be
 * run with the state. That step sends the question and then marks it as sent. On each pass
 * repeat_requests() goes through ask_again_queue, withdraws questions that seem lost and sends
 * stored requests along the same path.
 */
#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "registration/handlers.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::Phase;
using session::SessionEntry;

constexpr const char* request_cancelled = "Request cancelled; ready for a new connection";

/// Goes on with the key of a computer, or without one when this account may not have it.
using WithKey = std::function<async::Awaitable<>(RegistrationState&, std::optional<PublicKey>)>;

// Works on its own copies of account, number and continuation. Only the step it returns touches
// RegistrationState.
async::Awaitable<Errands::Step> look_up_device(account::AccountAuthorization account, std::uint32_t connection,
                                               WithKey then) {
  const auto found = co_await backend::lookup_personal_devices(account.backend, account.access_token, connection,
                                                               account.identity.is_personal());
  // An empty result becomes a missing key. The continuation runs in that case too, so that it can
  // clear away the pending request.
  const std::optional<PublicKey> key = found ? std::optional(*found) : std::nullopt;
  co_return [=](RegistrationState& state) {
    // Only a key that was found is remembered, so a lookup without a result leaves nothing behind
    // for the next request.
    if (key) state.known_devices.remember(connection, *key, state.now().instant);
    return then(state, key);
  };
}

/// The person may have lost interest meanwhile.
async::Awaitable<bool> session_entry_is_open(RegistrationState& state, Uuid id) {
  // Stays false when the entry is not found, so a removed entry counts like an ended one.
  bool is_open = false;
  co_await state.update([&](EngineSharedState& shared) {
    const SessionEntry* entry = find_session_entry(shared.sessions, id);
    is_open = entry != nullptr && !entry->ended;
  });
  co_return is_open;
}

// For requests that already have a place in pending_requests. Before prepare() the handlers call
// fail_outgoing_session() alone.
async::Awaitable<> drop_request(RegistrationState& state, Uuid entry, std::string message) {
  state.pending_requests.drop(entry);
  co_await fail_outgoing_session(state.registration, entry, std::move(message));
}

// A code goes before unattended access: a request that has both is sent as RequestWithCode. The
// handler makes the same choice when it prepares the pending request.
wire::ClientMessage message_of(const command::Request& request) {
  if (request.code) return wire::client::RequestWithCode{request.target, *request.code};
  if (request.unattended) return wire::client::RequestUnattended{request.target};
  return wire::client::Request{request.target};
}

void show_waiting_request(EngineSharedState& shared, const command::Request& request) {
  SessionEntry* entry = find_session_entry(shared.sessions, request.entry);
  if (entry == nullptr) return;
  entry->phase = Phase::outgoing;
  // An entry that is reconnecting keeps its message, so a repeated question does not look like a
  // new one.
  if (!entry->reconnecting) entry->message = "Waiting for the remote host to Accept";
  entry->unattended_session = request.unattended;
  entry->unattended_refused = false;
  entry->password_limit = {.opened_with_password = request.code.has_value(), .end = {}};
}

async::Awaitable<> send_request(RegistrationState& state, command::Request request, std::optional<PublicKey> key) {
  if (!key) {
    // Without a key a repeated request ends quietly. Only this attempt is dropped; the entry shows
    // no failure, and the queue decides about the next attempt.
    if (state.is_asking_again(request.entry)) {  // this was one attempt of several
      state.pending_requests.drop(request.entry);
      co_return;
    }
    co_return co_await drop_request(state, request.entry,
                                    "This account could not verify that device ID. Check that it is enrolled in Zelto "
                                    "Remote and that your company has access.");
  }
  state.check_permit();
  // Asked again although the handler has done so, because the person may have closed the entry
  // during the lookup.
  if (!co_await session_entry_is_open(state, request.entry)) {
    co_return co_await drop_request(state, request.entry, request_cancelled);
  }
  // Kept by target, so the latest code and choice for a computer replace the earlier ones.
  state.line.remembered_codes.insert_or_assign(request.target, RememberedRequest{request.code, request.unattended});
  co_await state.send(message_of(request));
  // Comes after the send, since answers are paired with the oldest question sent. A question whose
  // send throws is not counted as sent.
  state.pending_requests.mark_sent(request.entry, *key, state.now().instant);
  co_await state.update([&](EngineSharedState& shared) { show_waiting_request(shared, request); });
}

// Takes the same steps as send_request(), with two differences: a missing key always fails the
// entry, and nothing is remembered for the target.
async::Awaitable<> send_join(RegistrationState& state, command::JoinSession join, std::optional<PublicKey> key) {
  if (!key) {
    co_return co_await drop_request(state, join.entry,
                                    "This account could not verify the computer your colleague is helping.");
  }
  state.check_permit();
  if (!co_await session_entry_is_open(state, join.entry)) {
    co_return co_await drop_request(state, join.entry, request_cancelled);
  }
  co_await state.send(wire::client::JoinSession{join.invitation});
  state.pending_requests.mark_sent(join.entry, *key, state.now().instant);
  co_await state.update([&](EngineSharedState& shared) {
    SessionEntry* entry = find_session_entry(shared.sessions, join.entry);
    if (entry == nullptr) return;
    entry->phase = Phase::outgoing;
    entry->message = "Waiting for the person at the computer to let you join";
  });
}

std::optional<session::Invitation> take_invitation(RegistrationState& state, const Uuid& id) {
  const auto found = std::ranges::find(state.received_invitations, id, &session::Invitation::invitation);
  if (found == state.received_invitations.end()) return std::nullopt;
  // Copied before the erase, which destroys the element. Once taken, an invitation is not found a
  // second time.
  const session::Invitation taken = *found;
  state.received_invitations.erase(found);
  return taken;
}

// Gathers what ask_again_step() decides on: whether a session with the target is launched, whether
// one is being set up or asked for, the time since repeated.since, and the time since the last
// repetition, which is empty before the first.
RepeatStep next_step(const RegistrationState& state, const SessionLine::RepeatedRequest& repeated) {
  const BootInstant now = state.now().instant;
  const std::uint32_t target = repeated.request.target;
  const auto& sessions = state.line.further_sessions;
  const auto record = std::ranges::find(sessions, target, &PeerSessionRecord::peer_connection_id);
  const bool is_being_set_up = record != sessions.end();
  // The test of is_being_set_up has to come first, as record may be the end iterator.
  return ask_again_step(is_being_set_up && record->is_launched(),
                        is_being_set_up || state.pending_requests.has_target(target), now - repeated.since,
                        repeated.repeated_at ? std::optional(now - *repeated.repeated_at) : std::nullopt);
}

/// A computer whose line to the service was dead does not know the question. Nobody there thinks about this one, unless
/// a person without an account is helped: that one is asked also when the viewer has a password. It may take a computer
/// most of the minute to notice that its line is dead, so the last question comes after 50 seconds.
async::Awaitable<> withdraw_lost_question(RegistrationState& state, SessionLine::RepeatedRequest& repeated) {
  const command::Request& request = repeated.request;
  // A session without consent that began 12 seconds ago is withdrawn if the request had no code,
  // but stays if it had one, until 25 seconds have passed.
  const Duration patience = std::chrono::seconds(request.code ? 25 : 10);
  auto& sessions = state.line.further_sessions;
  const auto found = std::ranges::find_if(sessions, [&](const PeerSessionRecord& record) {
    return record.peer_connection_id == request.target && !record.consent_at &&
           state.now().instant - record.started_at >= patience;
  });
  // With neither a code nor unattended access a person has to answer, so such a question is not
  // withdrawn here, however long it takes.
  const bool asks_person = !request.unattended && !request.code;
  if (asks_person || found == sessions.end()) co_return;
  // Copied, because the id is still needed after stop_session() has worked on the record.
  const LinkId session = found->session_id();
  repeated.given_up = session;
  co_await stop_session(state, *found);
  state.take_session(session);
}

/// An answer that is late is lost if the service goes on to answer a ping. Otherwise the network may be gone, and will
/// bring it later.
async::Awaitable<bool> has_lost_answer(RegistrationState& state) {
  if (!state.pending_requests.waits_in_vain(state.now().instant)) {
    // The doubt is over, so a later wait starts with a ping of its own.
    state.answer_doubted_at.reset();
    co_return false;
  }
  if (!state.answer_doubted_at) {
    const BootInstant now = BootClock::now();  // the answer may come before the next line
    co_await state.connection.ping();
    state.answer_doubted_at = state.pinged_at = now;
  }
  const BootInstant answered = state.connection.last_answered();
  // With the doubt noted at second 100, a last answer at 99 proves nothing, as it came before the
  // ping. One at 101 shows that the service is there, and from 103 on the wait counts as lost,
  // unless the awaited answer has ended the doubt by then.
  if (answered <= state.answer_doubted_at) co_return false;
  co_return BootClock::now() - answered >= std::chrono::seconds(2);
}

// Called once the request has left the queue, so is_reconnecting() is asked about what remains.
// When gave_up is false only the marks are cleared, and the entry keeps its phase and message.
async::Awaitable<> end_repetition(RegistrationState& state, Uuid id, bool gave_up) {
  co_await state.update([&](EngineSharedState& shared) {
    if (SessionEntry* entry = find_session_entry(shared.sessions, id)) {
      entry->reconnecting = false;
      entry->reconnect_failed = gave_up;
      if (gave_up) {
        entry->phase = Phase::outgoing;
        entry->message = "Could not reconnect";
      }
    }
    shared.status.reconnecting = is_reconnecting(state);
    shared.status.reconnect_failed = gave_up;
    if (gave_up && !is_reconnecting(state) && state.line.is_empty()) show_ready(shared.status, "Could not reconnect");
  });
}

}  // namespace

async::Awaitable<> handle(RegistrationState& state, command::Request request) {
  // Pending requests count like sessions, so several questions under way cannot exceed the limit
  // together. Repeated requests pass through this check as well.
  if (state.pending_requests.size() + state.line.further_sessions.size() >= session::max_sessions) {
    co_return co_await fail_outgoing_session(
        state.registration, request.entry,
        fmt::format("You already have {} sessions open. End one to start another.", session::max_sessions));
  }
  if (!co_await session_entry_is_open(state, request.entry)) {
    co_return co_await fail_outgoing_session(state.registration, request.entry, request_cancelled);
  }
  if (!state.authorization) {
    co_return co_await fail_outgoing_session(state.registration, request.entry,
                                             "A startup host cannot request sessions");
  }
  state.transports.reserve();
  state.pending_requests.prepare(
      {.entry = request.entry, .target = request.target, .unattended = request.unattended && !request.code});
  const auto known = state.known_devices.find(request.target, state.now().instant);
  if (known) co_return co_await send_request(state, std::move(request), known);
  // Read out beforehand: the capture below moves from the request, and C++ does not fix the order
  // in which the arguments are evaluated.
  const std::uint32_t target = request.target;
  // The lambda is not a coroutine itself. It passes the request by value to send_request(), which
  // therefore does not depend on the captures.
  state.errands.send(
      look_up_device(*state.authorization, target, [request = std::move(request)](RegistrationState& later, auto key) {
        return send_request(later, request, key);
      }));
}

async::Awaitable<> handle(RegistrationState& state, command::JoinSession join) {
  // Stricter than for a request: a single session or pending request is enough to refuse a join.
  if (!state.line.is_empty() || state.pending_requests.size() > 0) {
    co_return co_await fail_outgoing_session(state.registration, join.entry,
                                             "Finish the current session before joining a colleague");
  }
  const auto invitation = take_invitation(state, join.invitation);
  if (!invitation) {
    co_return co_await fail_outgoing_session(state.registration, join.entry, "This invitation has expired");
  }
  if (!state.authorization) {
    co_return co_await fail_outgoing_session(state.registration, join.entry, "A startup host cannot join sessions");
  }
  state.pending_requests.prepare(
      {.entry = join.entry, .target = invitation->host, .unattended = invitation->unattended, .joins = true});
  // The key wanted is that of the host, the computer to be joined, not that of the inviter.
  state.errands.send(look_up_device(*state.authorization, invitation->host, [join](RegistrationState& later, auto key) {
    return send_join(later, join, key);
  }));
}

async::Awaitable<> handle(RegistrationState& state, command::AskAgain command) {
  co_await queue_ask_again(state, command.entry);
}

// Throws before it touches the queue when an answer counts as lost. Otherwise each request in the
// queue gets at most one new question in a pass.
async::Awaitable<> repeat_requests(RegistrationState& state) {
  if (co_await has_lost_answer(state)) throw session_error_from_message("Connection-service heartbeat expired");
  // Counts by index because the queue may change during the awaits, which would make iterators
  // invalid. The index grows only when the element stays; after an erase the next one already
  // stands at i.
  for (std::size_t i = 0; i < state.line.ask_again_queue.size();) {
    // Copied, since the id is still needed after the element has been erased.
    const Uuid entry = state.line.ask_again_queue[i].request.entry;
    const bool is_wanted = co_await session_entry_is_open(state, entry);
    co_await withdraw_lost_question(state, state.line.ask_again_queue[i]);
    // Taken only after the awaits above, as a reference from before them could point to an element
    // that has moved.
    auto& repeated = state.line.ask_again_queue[i];
    const RepeatStep step = is_wanted ? next_step(state, repeated) : RepeatStep::finish;
    if (step == RepeatStep::finish || step == RepeatStep::give_up) {
      state.line.ask_again_queue.erase(state.line.ask_again_queue.begin() + static_cast<std::ptrdiff_t>(i));
      co_await end_repetition(state, entry, step == RepeatStep::give_up);
      if (!is_wanted) co_await fail_outgoing_session(state.registration, entry, "Session ended");
      continue;
    }
    if (step == RepeatStep::repeat) {
      // Noted before the request is handled, so the next pass counts from this attempt even if it
      // comes to nothing.
      repeated.repeated_at = state.now().instant;
      // Sends a copy, because the queue keeps the request for further attempts.
      co_await handle(state, command::Request(repeated.request));
    }
    ++i;
  }
}

}  // namespace zelto::registration
