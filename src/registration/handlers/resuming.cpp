#include <algorithm>
#include <chrono>

#include "base/overloaded.hpp"
#include "registration/handlers.hpp"
#include "registration/sessions/session_end.hpp"
#include "registration/sessions/session_entries.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::SessionEntry;

auto find_resumption(auto& resumptions, const LinkId& session_id) {
  return std::ranges::find(resumptions, session_id, &RegistrationState::Resumption::session);
}

/// The connection of a session that still waits, by either of its ids.
std::optional<LinkId> find_held(const RegistrationState& state, const Uuid& id) {
  const PeerSessionRecord* record = state.line.find_session_by_connection(id);
  return record != nullptr && state.is_held(record->session_id()) ? std::optional(record->session_id()) : std::nullopt;
}

/// Which session a command is about, if it is one that concerns a running session.
std::optional<Uuid> session_of(const session::RegistrationCommand& command) {
  return std::visit(Overloaded{[](const command::Decide& c) { return std::optional(c.decision.session); },
                               [](const command::RemoveColleague& c) { return std::optional<Uuid>(c.session); },
                               [](const command::AskAgain& c) { return std::optional(c.entry); },
                               [](const command::RenewConnection& c) { return std::optional<Uuid>(c.session); },
                               [](const command::PeerSignal& c) { return std::optional<Uuid>(c.session); },
                               [](const command::PeerEnded& c) { return std::optional<Uuid>(c.session); },
                               [](const command::InviteColleague& c) { return std::optional<Uuid>(c.session); },
                               [](const command::SwitchSides& c) { return std::optional<Uuid>(c.session); },
                               [](const command::DecideJoin& c) { return std::optional(c.request); },
                               [](const auto&) { return std::optional<Uuid>(); }},
                    command);
}

/// Ends here at once what the service may still take up again.
async::Awaitable<> give_up(RegistrationState& state, LinkId session_id) {
  const auto held = *find_resumption(state.resumed_sessions, session_id);
  const PeerSessionRecord* const record = state.line.find_connection(session_id);
  const bool is_wanted = record != nullptr && record->stop_requested;  // by the person here
  co_await end_held_session(state, session_id,
                            is_wanted ? "Session ended" : "The session ended while the connection service restarted");
  state.ended_while_held.push_back(held);
}

/// Its connection has ended, which counts as it always does.
async::Awaitable<> let_go(RegistrationState& state, LinkId session_id) {
  const auto held = find_resumption(state.resumed_sessions, session_id);
  state.ended_while_held.push_back(*held);
  state.resumed_sessions.erase(held);
  co_await state.update([&](EngineSharedState& shared) { shared.status.reconnecting = is_reconnecting(state); });
}

/// The service can't be told yet. Perhaps it does not know the session any more, and its viewer already asks again.
async::Awaitable<> end_later(RegistrationState& state, LinkId session_id, const command::RemoveColleague& end) {
  state.line.send_away(end, state.line.kept_since);
  state.line.find_connection(session_id)->request_peer_stop();
  state.ended_while_held.push_back(*find_resumption(state.resumed_sessions, session_id));
  co_await state.update([](EngineSharedState& shared) { shared.status.message = "Ending the session…"; });
}

}  // namespace

async::Awaitable<bool> handle_held_command(RegistrationState& state, const session::RegistrationCommand& command) {
  const auto named = session_of(command);
  const auto held = named ? find_held(state, *named) : std::nullopt;
  if (!held) co_return false;
  // The connection before has ended, as it should once the present one has taken over.
  if (std::holds_alternative<command::PeerEnded>(command) && *named != *held) co_return false;
  if (const auto* end = std::get_if<command::RemoveColleague>(&command)) {
    co_await end_later(state, *held, *end);
  } else if (const auto* ended = std::get_if<command::PeerEnded>(&command)) {
    const PeerSessionRecord& record = *state.line.find_connection(*held);
    if (record.is_host && ended->ending.cause == session::Ending::Cause::broken) {
      co_await let_go(state, *held);
      co_return false;
    }
    // The service knows whether somebody there has sent this viewer away.
    if (!record.is_host && ended->ending.cause != session::Ending::Cause::told) {
      find_resumption(state.resumed_sessions, *held)->ended = *ended;
      co_return true;
    }
    co_await give_up(state, *held);
  }
  co_return true;
}

async::Awaitable<> handle(RegistrationState& state, server::Resumed message) {
  const LinkId session = find_held(state, message.session).value_or(message.session);
  const auto held = find_resumption(state.resumed_sessions, session);
  const auto ended = held == state.resumed_sessions.end() ? std::nullopt : held->ended;
  const auto confirmed =
      std::erase_if(state.resumed_sessions, [&](const auto& held) { return held.session == session; });
  if (std::erase_if(state.ended_while_held, [&](const auto& ended) { return ended.session == session; }) > 0) {
    const auto& waiting = state.line.ended_sessions;  // until they are due
    if (std::ranges::find(waiting, session, &SessionLine::EndedSession::session) != waiting.end()) co_return;
    co_await state.send(wire::client::Close{session});
    state.line.sent_away.note_sent(session, state.now().instant);
    co_return co_await end_held_session(state, session, "Session ended");
  }
  if (confirmed == 0) co_return;
  constexpr const char* text = "Reconnected; the session continues";
  // None when the session has ended since, or has been renewed more than once.
  const PeerSessionRecord* record = state.line.find_session_by_connection(session);
  co_await state.update([&](EngineSharedState& shared) {
    shared.status.reconnecting = is_reconnecting(state);
    if (record == nullptr) return;
    shared.status.message = text;
    SessionEntry* entry = record->is_host ? nullptr : find_session_entry(shared.sessions, record->peer_id);
    if (entry == nullptr) return;
    entry->reconnecting = false;
    entry->message = text;
  });
  if (ended) co_await handle(state, *ended);
}

async::Awaitable<> end_unconfirmed_sessions(RegistrationState& state) {
  const BootInstant now = state.now().instant;
  const auto held = state.resumed_sessions;
  for (const auto& one : held) {
    if (now - one.asked_at >= one.longest_wait) co_await give_up(state, one.session);
  }
}

}  // namespace zelto::registration
