#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "platform/log.hpp"
#include "registration/diagnostic_line.hpp"
#include "registration/handlers.hpp"
#include "registration/handlers/colleagues.hpp"
#include "registration/sessions/failed_renewal.hpp"
#include "registration/sessions/link_handover.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"
#include "registration/sessions/session_texts.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::Phase;
using session::SessionEntry;
using wire::CloseReason;

/// Whether the session may come back without a person there who agrees.
bool can_come_back(const RegistrationState& state, const PeerSessionRecord& record) {
  const bool was_sent_away = record.renewal_closed_at && state.now().instant - *record.renewal_closed_at < 10s;
  // Into a colleague's session leads only an invitation.
  if (record.is_host || record.is_colleague || record.stop_requested || was_sent_away) return false;
  const auto remembered = state.line.remembered_codes.find(record.peer_connection_id);
  return remembered != state.line.remembered_codes.end() && (remembered->second.code || remembered->second.unattended);
}

/// Asks for the session again, or ends it with the sentence.
async::Awaitable<> ask_again_or_end(RegistrationState& state, LinkId session_id, std::string message,
                                    bool has_host_left = false) {
  const auto record = state.take_session(session_id);
  if (co_await queue_ask_again(state, record->peer_id, session_id, has_host_left)) co_return;
  co_await fail_outgoing_session(state.registration, record->peer_id, std::move(message));
}

/// How long the service is not told of the end.
std::optional<Duration> time_for_other_side(const PeerSessionRecord& record, session::Ending::Cause cause,
                                            bool comes_back) {
  using Cause = session::Ending::Cause;
  // The viewer may take longer to notice that the line has failed. Told before that, it would think that it was sent
  // away.
  if (record.is_host && !record.stop_requested && cause == Cause::broken) return 12s;
  // Perhaps somebody at the host has just sent this viewer away.
  if (comes_back && cause == Cause::peer_left) return patience_with_service;
  return std::nullopt;
}

async::Awaitable<> colleague_has_left(RegistrationState& state, PeerSessionRecord record, session::Ending ending) {
  if (const auto patience = time_for_other_side(record, ending.cause, false)) {
    state.line.ended_sessions.push_back({record.session_id(), record.peer_id, state.now().instant + *patience});
  } else {
    co_await stop_session(state, record);
  }
  if (!ending.sentence.empty()) print_diagnostic_line("colleague session ended: " + ending.sentence);
  co_await show_colleagues(state);
}

/// The other side has ended a session that is over here. Nobody there waits for this computer to come back.
async::Awaitable<> end_for_good(RegistrationState& state, const server::Closed& message) {
  auto& sessions = state.line.ended_sessions;
  const auto found = std::ranges::find(sessions, message.session, &SessionLine::EndedSession::session);
  if (found == sessions.end()) co_return;
  const Uuid id = found->peer_id;
  sessions.erase(found);
  if (message.reason == CloseReason::requested) co_await handle(state, command::RemoveColleague{id});
}

/// What the person here allows stays the same when the sides change and change back, but not in another session.
std::optional<session::Decision> grants_to_keep(const RegistrationState& state, const PeerSessionRecord& record) {
  if (!record.switched_sides) return record.is_host ? std::optional(record.grants) : std::nullopt;
  const auto& context = state.switch_context;
  return context && context->peer_key == record.verified_peer ? context->grants : std::nullopt;
}

async::Awaitable<> begin_side_switch(RegistrationState& state, LinkId session_id) {
  const auto record = state.take_session(session_id);
  state.switch_context = SwitchContext{.session = session_id,
                                       .since = state.now().instant,
                                       .peer_connection_id = record->peer_connection_id,
                                       .peer_key = record->verified_peer,
                                       .peer_ticket = *record->peer_ticket,
                                       .grants = grants_to_keep(state, *record),
                                       .switched = record->switched,
                                       .admission = record->admission};
  constexpr const char* message = "Switching sides";
  if (!record->is_host) co_return co_await fail_outgoing_session(state.registration, record->peer_id, message);
  co_await state.update([&](EngineSharedState& shared) {
    show_ready(shared.status, message);
    shared.status.peer = record->peer_connection_id;
  });
}

/// Whether pictures still pass, although one side has lost the service.
async::Awaitable<bool> goes_on_alone(const RegistrationState& state, const PeerSessionRecord& record) {
  if (record.stop_requested || record.link.flags.broken.is_raised()) co_return false;
  if (!co_await is_shown_as_active(state, record)) co_return false;
  platform::append_log_line("signaling",
                            fmt::format("session={} {} — keeping session alive", record.peer_id.text(),
                                        record.is_host ? "controller signaling disconnected while host media is live"
                                                       : "peer signaling disconnected while media is live"));
  co_return true;
}

/// Whether somebody has said no. A person without an account is asked also when the viewer has a password, and needs
/// longer than a computer, even one that answers over a satellite.
bool is_unwelcome(const RegistrationState& state, const PeerSessionRecord& record, CloseReason reason) {
  const auto remembered = state.line.remembered_codes.find(record.peer_connection_id);
  const bool has_password = remembered != state.line.remembered_codes.end() && remembered->second.code;
  return reason == CloseReason::rejected && has_password && state.now().instant - record.started_at >= 2s;
}

/// Whether the computer was away a moment ago, so that it may refuse only because it is not ready yet.
bool is_coming_back(const RegistrationState& state, const PeerSessionRecord& record, CloseReason reason) {
  if (reason == CloseReason::expired || is_unwelcome(state, record, reason)) return false;
  const auto since = state.line.ask_again_since.find(record.peer_connection_id);
  return since != state.line.ask_again_since.end() && state.now().instant - since->second < 60s;
}

}  // namespace

async::Awaitable<> handle(RegistrationState& state, command::PeerEnded command) {
  // A computer that goes offline may soon be back, and has sent nobody away. Nor has one that slept for longer than its
  // authorization holds.
  if (state.registration.stopping.is_raised() || !state.line.permit.is_current(state.now())) co_return;
  const bool was_told = command.ending.cause == session::Ending::Cause::told;
  std::string& sentence = command.ending.sentence;
  if (!was_told && co_await give_up_renewal(state, command.session, sentence)) co_return;
  if (state.line.main_session) drop_previous_peer_link(*state.line.main_session, command.session);
  for (PeerSessionRecord& record : state.line.further_sessions) drop_previous_peer_link(record, command.session);

  const PeerSessionRecord* const ended = state.find_connection(command.session);
  if (ended != nullptr && ended->is_host && !was_told) {
    state.line.sent_away.note_lost(ended->peer_connection_id, state.now().instant);
  }
  if (auto colleague = state.take_colleague(command.session)) {
    co_return co_await colleague_has_left(state, std::move(*colleague), std::move(command.ending));
  }
  PeerSessionRecord* record = state.line.find_connection(command.session);
  if (record == nullptr) co_return;
  std::string message = was_told ? "Session closed; ready for a new connection" : std::move(sentence);
  if (record->stop_requested) message = session_closed_message(CloseReason::requested);
  const bool comes_back = !was_told && can_come_back(state, *record);
  if (const auto patience = time_for_other_side(*record, command.ending.cause, comes_back)) {
    state.line.ended_sessions.push_back({command.session, record->peer_id, state.now().instant + *patience});
  } else {
    co_await stop_session(state, *record);
  }
  if (comes_back) {
    const bool has_host_left = command.ending.cause == session::Ending::Cause::peer_left;
    co_await ask_again_or_end(state, command.session, std::move(message), has_host_left);
  } else {
    co_await forget_session(state, command.session, std::move(message));
  }
}

async::Awaitable<> close_ended_sessions(RegistrationState& state) {
  auto& sessions = state.line.ended_sessions;
  const auto is_due = [now = state.now().instant](const auto& ended) { return now >= ended.close_at; };
  while (true) {
    const auto due = std::ranges::find_if(sessions, is_due);
    if (due == sessions.end()) co_return;
    co_await close_unwanted(state, due->session);
    sessions.erase(due);
  }
}

async::Awaitable<> handle(RegistrationState& state, server::Closed message) {
  const LinkId& session = message.session;
  state.line.sent_away.note_told(session, state.now().instant);
  PeerSessionRecord* record = state.line.find_connection(session);
  // Whoever has just ended the session here wants no other one.
  const bool can_switch = record != nullptr && record->peer_ticket && !record->is_stopped();
  if (message.reason == CloseReason::switched && can_switch) {
    co_return co_await begin_side_switch(state, session);
  }
  const BootInstant now = state.now().instant;
  if (adopt_renewed_peer_transport(state.line, session, state.service_renew_again, now)) {
    state.recent_session_ids.remember(session, now);
    if (message.reason == CloseReason::requested) record->renewal_closed_at = now;
    print_diagnostic_line("QA renewal attempt closed by the other side; the transport before carries on");
    co_return;
  }
  if (record == nullptr) record = state.line.find_session_by_connection(session);
  if (record == nullptr) co_return co_await end_for_good(state, message);
  const bool is_lost = message.reason == CloseReason::disconnected;
  if (is_lost && co_await goes_on_alone(state, *record)) co_return;

  const LinkId present = record->session_id();
  const std::string text = session_closed_message(message.reason);
  const bool has_broken_off =
      record->is_launched() &&
      (is_lost || (message.reason == CloseReason::requested && record->link.flags.broken.is_raised()));
  // Whoever saw the screen until now was sent away by somebody there.
  const bool was_let_in = message.reason == CloseReason::requested && co_await is_shown_as_active(state, *record);
  const bool is_refused = !was_let_in && is_coming_back(state, *record, message.reason);
  if (can_come_back(state, *record) && (has_broken_off || is_refused)) {
    co_await ask_again_or_end(state, present, text);
  } else {
    co_await forget_session(state, present, text);
  }
}

async::Awaitable<> handle(RegistrationState& state, server::SessionEnding message) {
  const BootInstant end = state.now().instant + std::chrono::seconds(message.seconds);
  const std::string notice = support_session_limit_notice(message.seconds);
  const auto& sessions = state.line.further_sessions;
  const PeerSessionRecord* record = state.line.find_session_by_connection(message.session);
  const bool is_listed = record != nullptr && !record->is_host;
  co_await state.update([&](EngineSharedState& shared) {
    if (!is_listed) {
      shared.status.password_limit.end = end;
    } else if (SessionEntry* entry = find_session_entry(shared.sessions, record->peer_id)) {
      entry->password_limit.end = end;
      entry->message = notice;
      entry->message_stays_until = SteadyClock::now() + 10s;
    }
    if (!is_listed || record == &sessions.front()) shared.status.message = notice;
  });
}

}  // namespace zelto::registration
