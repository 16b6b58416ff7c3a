/*
 * Finds the session that an application means and hands back something that outlives the state
 * lock: a shared pointer to the session, or copied values for a recording. The lookups for chat
 * and files throw when nothing fits, while the one for recordings returns nothing.
 */
#include "session/requests/session_lookup.hpp"

#include "base/error.hpp"

namespace zelto::session {
namespace {

std::shared_ptr<Session> find_chat_session(EngineSharedState& shared, const Uuid& id) {
  const auto found = shared.find_active_session(id);
  return found ? found->link.session : nullptr;
}

/// Files may cross before the first picture is there.
bool exchanges_files(const SessionView& view) {
  return view.files && (view.phase == Phase::negotiating || view.phase == Phase::active);
}

std::shared_ptr<Session> find_file_session(EngineSharedState& shared, const Uuid& consent) {
  if (shared.stopping.is_raised()) return nullptr;
  // An entry with this consent id settles the matter: if it has ended or allows no files, the
  // computer's own link is not tried.
  if (const SessionEntry* const entry = find_session_by_consent_id(shared.sessions, consent)) {
    return exchanges_files(*entry) && !session_entry_has_ended(*entry) ? entry->link.session : nullptr;
  }
  return shared.status.consent == consent && exchanges_files(shared.status) ? shared.link.session : nullptr;
}

}  // namespace

async::Awaitable<std::shared_ptr<Session>> resolve_chat_session(const EngineCore& core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  auto found = find_chat_session(*shared, session);
  require(found != nullptr, "Chat requires a current, accepted session");
  co_return found;
}

async::Awaitable<std::shared_ptr<Session>> resolve_file_session(const EngineCore& core, Uuid consent) {
  const auto shared = co_await core.shared->lock();
  auto found = find_file_session(*shared, consent);
  require(found != nullptr, "The host has not granted active file transfer permission");
  co_return found;
}

async::Awaitable<std::optional<RecordingTarget>> recording_target(EngineCore core, Uuid session) {
  const auto shared = co_await core.shared->lock();
  const SessionEntry* const entry = find_session_entry(shared->sessions, session);
  if (entry == nullptr) co_return std::nullopt;
  // Uses the id the session has at present, or the caller's if it has none yet. Phase and received
  // amount are a snapshot and do not follow later changes.
  co_return RecordingTarget{entry->session.value_or(session), entry->phase, entry->received};
}

}  // namespace zelto::session
