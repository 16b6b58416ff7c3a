#include "session/running_session.hpp"

#include "session/status_update.hpp"

namespace zelto::session {
namespace {

std::optional<RunningSession> find(EngineSharedState& shared, const Uuid& id) {
  if (SessionEntry* entry = find_session_entry(shared.sessions, id)) {
    if (entry->ended || entry->phase == Phase::closing || entry->link.is_stopped()) return std::nullopt;
    return RunningSession{*entry, *entry, entry->link, entry};
  }
  EngineStatus& status = shared.status;
  if (status.session != id || status.phase == Phase::closing || shared.link.is_stopped()) return std::nullopt;
  return RunningSession{status, status, shared.link, nullptr};
}

}  // namespace

async::Awaitable<bool> update_running_session(const EngineCore& core, std::uint64_t generation, Uuid session,
                                              std::function<void(const RunningSession&)> change) {
  bool is_running = false;
  co_await update_engine_status(core, generation, [&](EngineSharedState& shared) {
    const auto found = find(shared, session);
    if (found) change(*found);
    is_running = found.has_value();
  });
  co_return is_running;
}

}  // namespace zelto::session
