#include "session/requests/stop_session.hpp"

#include "base/error.hpp"
#include "session/requests/post_command.hpp"

namespace zelto::session {
namespace {

constexpr std::string_view already_closed = "This session has already closed";
constexpr std::string_view stopping = "Stopping the session; video delivery revoked";

void tell_other_side(const EngineSharedState& shared, const Uuid& id, std::optional<std::uint32_t> unseen_by = {}) {
  post_registration_command(shared, command::RemoveColleague{id, unseen_by},
                            "Sharing stopped locally; the connection service is disconnected",
                            "Sharing stopped locally; the connection service is busy");
}

}  // namespace

void stop_session_entry(EngineSharedState& shared, const Uuid& id) {
  SessionEntry* entry = find_session_entry(shared.sessions, id);
  require(entry != nullptr && !entry->ended, already_closed);
  close_session_entry(*entry, stopping);
  tell_other_side(shared, entry->session.value_or(entry->id));
}

void stop_main_accepted_session(EngineSharedState& shared, const Uuid& id) {
  require(shared.status.session == id, already_closed);
  const bool is_unseen = shared.status.phase == Phase::negotiating && shared.status.unattended_session;
  shared.link.close();
  shared.status.revoke_grants();
  shared.status.phase = Phase::closing;
  shared.status.message = stopping;
  tell_other_side(shared, id, is_unseen ? shared.status.peer : std::nullopt);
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
