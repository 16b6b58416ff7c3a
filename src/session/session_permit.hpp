#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "async/stop_flag.hpp"
#include "session/moment.hpp"

namespace zelto::session {

/// Until when one line of sessions may run: all those that a registration carries, also across its reconnects. Each
/// renewal of the computer's authorization moves the end. Copies are the same permit.
class SessionPermit {
public:
  SessionPermit() = default;

  void set(std::uint64_t valid_until, BootInstant deadline) const {
    const std::lock_guard lock(state_->mutex);
    state_->valid_until = valid_until;
    state_->deadline = deadline;
  }

  bool is_current(const Moment& now) const {
    const std::lock_guard lock(state_->mutex);
    return !state_->stop.is_raised() && now.unix_time != 0 && now.unix_time < state_->valid_until &&
           now.instant < state_->deadline;
  }

  /// Stops everything that was started under this permit.
  const async::StopFlag& stop() const { return state_->stop; }

private:
  struct State {
    async::StopFlag stop;
    std::mutex mutex;
    std::uint64_t valid_until = 0;  // seconds since 1970
    BootInstant deadline = BootClock::now();
  };
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace zelto::session
