#include "session/view/status_update.hpp"

namespace zelto::session {

async::Awaitable<bool> update_engine_status(const EngineCore& core, std::uint64_t generation,
                                            std::function<void(EngineSharedState&)> change) {
  const auto shared = co_await core.shared->lock();
  if (shared->generation != generation || shared->stopping.is_raised()) co_return false;
  change(*shared);
  shared->follow_session_change();
  co_return true;
}

}  // namespace zelto::session
