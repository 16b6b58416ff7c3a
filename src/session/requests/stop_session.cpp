#include "session/requests/stop_session.hpp"

#include "base/error.hpp"
#include "session/requests/post_command.hpp"

namespace zelto::session {
namespace {

constexpr std::string_view already_closed = "This session has already closed";
constexpr std::string_view stopping = "Stopping the session; video delivery revoked";

void tell_other_side(const EngineSharedState& shared, command::RemoveColleague end) {
  post_registration_command(shared, std::move(end), "Sharing stopped locally; the connection service is disconnected",
                            "Sharing stopped locally; the connection service is busy");
}

}  // namespace

void stop_session_entry(EngineSharedState& shared, const Uuid& id) {
  SessionEntry* entry = find_session_entry(shared.sessions, id);
  require(entry != nullptr && !entry->ended, already_closed);
  close_session_entry(*entry, stopping);
  tell_other_side(shared, {entry->session.value_or(entry->id)});
}

command::RemoveColleague word_for_end(const EngineStatus& status) {
  const bool is_first = status.phase != Phase::closing;  // the viewer may have heard it since
  return {status.session.value(), status.unattended_session && is_first ? status.peer : std::nullopt};
}

void stop_main_accepted_session(EngineSharedState& shared, const Uuid& id) {
  require(shared.status.session == id, already_closed);
  std::optional<EngineError> failure;
  try {  // first, but the session stops whatever comes of it
    tell_other_side(shared, word_for_end(shared.status));
  } catch (const EngineError& error) {
    failure = error;
  }
  shared.link.close();
  shared.status.revoke_grants();
  shared.status.phase = Phase::closing;
  shared.status.message = stopping;
  if (failure) throw *failure;
}

async::Awaitable<> close_remote_session(const EngineCore& core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  if (find_session_entry(shared->sessions, session) != nullptr) {
    stop_session_entry(*shared, session);
  } else {
    stop_main_accepted_session(*shared, session);
  }
}

async::Awaitable<> stop_remote_session(const EngineCore& core, Uuid consent) {
  const auto shared = co_await core.shared->lock();
  if (const SessionEntry* const entry = find_session_by_consent_id(shared->sessions, consent)) {
    co_return stop_session_entry(*shared, entry->id);
  }
  require(shared->status.consent == consent, "This accepted connection has already closed");
  const Uuid session = require(shared->status.session, "This connection has already closed");
  stop_main_accepted_session(*shared, session);
}

}  // namespace zelto::session
