#include "registration/authorization_watchdog.hpp"

#include <chrono>

#include "session/status_update.hpp"

namespace zelto::registration {
namespace {

using session::EngineSharedState;
using session::Phase;

constexpr const char* expired = "Connection authorization expired; reconnecting…";

void show_expiry(EngineSharedState& shared) {
  if (shared.link.media_stop) shared.link.media_stop->raise();
  if (shared.video) shared.video->reset_video_delivery();
  close_all_sessions(shared.sessions, expired);
  const Phase phase = shared.status.phase;
  if (phase == Phase::negotiating || phase == Phase::incoming || phase == Phase::outgoing || phase == Phase::active) {
    shared.status.phase = Phase::connecting;
    shared.status.message = expired;
  }
}

}  // namespace

async::Awaitable<> watch_connection_authorization(Registration registration, session::SessionPermit permit) {
  const async::Clock& clock = registration.core.account->clock;
  do {
    const auto ready = co_await async::race(permit.stop(), async::after(std::chrono::milliseconds(100)));
    if (ready.index() == 0) co_return;
  } while (permit.is_current(session::moment_of(clock)));
  permit.stop().raise();
  co_await update_engine_status(registration.core, registration.generation, show_expiry);
}

}  // namespace zelto::registration
