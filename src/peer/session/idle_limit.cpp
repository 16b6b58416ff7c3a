#include "peer/session/idle_limit.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "account/connection_prefs.hpp"
#include "async/blocking.hpp"
#include "base/error.hpp"
#include "session/connection/viewer_choices.hpp"

namespace zelto::peer {

async::Awaitable<> end_when_idle(session::LiveConnection connection) {
  using namespace std::chrono_literals;
  const auto activity = connection.session->part<session::ViewerActivity>();
  while (true) {
    // The person may change the limit while the session runs. The first question reads a file.
    const std::uint32_t minutes = co_await async::blocking(account::idle_timeout_pref);
    const Duration limit = std::chrono::minutes(minutes);
    const Duration idle = BootClock::now() - activity->last();
    if (minutes != 0 && idle >= limit) {
      throw EngineError(fmt::format("Session ended after {} min of inactivity", minutes));
    }
    co_await async::sleep_for(std::clamp<Duration>(limit - idle, 1s, 10s));
  }
}

}  // namespace zelto::peer
