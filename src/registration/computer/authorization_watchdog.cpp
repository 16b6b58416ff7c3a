#include "registration/computer/authorization_watchdog.hpp"

#include <chrono>

#include "session/view/status_update.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;
using session::EngineSharedState;
using session::Phase;

constexpr const char* expired = "Connection authorization expired; reconnecting…";

void show_expiry(EngineSharedState& shared) {
  if (shared.link.stop) shared.link.stop->raise();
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
  session::Moment now = session::moment_of(clock);
  do {
    // Before the last second only a clock that is set could end it.
    const bool ends_soon = !permit.is_current({now.instant + 1s, now.unix_time + 1});
    const auto ready = co_await async::race(permit.stop(), clock.after(ends_soon ? 100ms : 1s));
    if (ready.index() == 0) co_return;
    now = session::moment_of(clock);
  } while (permit.is_current(now));
  permit.stop().raise();
  co_await update_engine_status(registration.core, registration.generation, show_expiry);
}

}  // namespace zelto::registration
