#include "session/view/running_session.hpp"

#include "session/view/status_update.hpp"

namespace zelto::session {

async::Awaitable<bool> update_running_session(const EngineCore& core, std::uint64_t generation, Uuid session,
                                              std::function<void(const SessionPlace&)> change) {
  bool is_running = false;
  co_await update_engine_status(core, generation, [&](EngineSharedState& shared) {
    const auto found = shared.find_session(session);
    is_running = found && found->view.phase != Phase::closing && !found->link.is_stopped();
    if (is_running) change(*found);
  });
  co_return is_running;
}

}  // namespace zelto::session
