/*
 * Brings a session to its end in separate steps: its record is stopped, the service is told, and
 * the record is taken from the state so that what the application sees can follow. stop_session
 * and withdraw_session do the first two and leave the record in place, while forget_session does
 * the last and sends nothing. end_session joins both halves; end_held_session clears the lists of
 * held sessions before it forgets.
 */
#include "registration/sessions/session_end.hpp"

#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {

async::Awaitable<> stop_session(RegistrationState& state, PeerSessionRecord& record) {
  // When this returns false no message goes out, and local_stop_at stays as it was.
  if (!record.request_peer_stop()) co_return;
  state.local_stop_at = state.now().instant;
  co_await state.send(wire::client::Close{record.session_id()});
}

async::Awaitable<> close_unwanted(RegistrationState& state, Uuid session) {
  const BootInstant now = state.now().instant;
  state.recent_session_ids.remember(session, now);
  state.local_stop_at = now;
  co_await state.send(wire::client::Close{session});
}

async::Awaitable<> withdraw_session(RegistrationState& state, PeerSessionRecord& record, bool is_question_open) {
  if (!is_question_open) co_return co_await stop_session(state, record);
  if (!record.request_peer_stop()) co_return;
  state.local_stop_at = state.now().instant;
  co_await state.send(wire::client::Decide{record.session_id(), false});
}

async::Awaitable<> end_session(RegistrationState& state, Uuid session, std::string message) {
  if (PeerSessionRecord* record = state.line.find_session_by_connection(session)) {
    // Copied before anything is awaited: the caller may have given either id of the record, and
    // forget_session needs the present one.
    const LinkId present = record->session_id();
    co_await stop_session(state, *record);
    co_await forget_session(state, present, std::move(message));
  }
}

async::Awaitable<> forget_session(RegistrationState& state, LinkId session_id, std::string message) {
  const auto record = state.take_session(session_id);
  if (!record) co_return;
  // Nothing that was allowed for it lasts longer.
  auto& context = state.switch_context;
  if (context && context->peer_connection_id == record->peer_connection_id) context.reset();
  if (!record->is_host) {
    co_return co_await fail_outgoing_session(state.registration, record->peer_id, std::move(message));
  }
  co_await state.update([&](session::EngineSharedState& shared) { show_ready(shared.status, std::move(message)); });
}

async::Awaitable<> end_held_session(RegistrationState& state, LinkId session_id, std::string message) {
  const auto is_of_session = [&](const auto& held) { return held.session == session_id; };
  // resumed_sessions must lose the session before is_reconnecting() is asked below, or this very
  // session would keep the status at reconnecting.
  std::erase_if(state.resumed_sessions, is_of_session);
  std::erase_if(state.ended_while_held, is_of_session);
  co_await forget_session(state, session_id, std::move(message));
  co_await state.update(
      [&](session::EngineSharedState& shared) { shared.status.reconnecting = is_reconnecting(state); });
}

}  // namespace zelto::registration
