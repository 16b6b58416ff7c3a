#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "async/unfinished.hpp"
#include "base/error.hpp"
#include "host/protection_slot.hpp"
#include "platform/seat.hpp"

namespace zelto::host {

using HostActionResult = tl::expected<void, EngineError>;

/// Locks the screen, or fails with an `EngineError`. Blocks.
void lock_workstation(platform::Seat& seat);

/// Told once how an action went.
using Report = std::function<void(const HostActionResult&)>;

/// What sessions switch on this computer, and the sessions that control it, whose last end undoes it all. Everything is
/// put down at once and in the order of the calls, which never wait; one thread then makes the computer so. Switches
/// that were turned again meanwhile are skipped, so the last word holds however many come.
class HostSwitches : public std::enable_shared_from_this<HostSwitches> {
public:
  HostSwitches(std::shared_ptr<platform::Seat> seat, async::Unfinished unfinished);

  void begin_control();
  void end_control();
  unsigned live_controls();

  enum class Kind { privacy, block };
  void turn(Kind kind, bool on, Report report);

  /// Tries again what could not be switched on, or has ended by itself, as with an X server that begins anew.
  void renew();

  /// Asks for the screen to be locked when the last control ends.
  void lock_when_sessions_end(bool lock);

  /// What would switch on again what is wanted now until the last control ends.
  std::vector<std::string> lasting_actions();

  /// Does something at once that is no switch. It may block, and fail with an `EngineError`. Whoever asks for the same
  /// before it is done hears how that went.
  void run_beside(const std::string& name, std::function<void(platform::Seat&)> action, Report report);

  /// Has this done as well when the last control ends. It may block.
  void undo_at_end(std::function<void()> undo);

private:
  struct Wish {
    std::optional<bool> on;  // nothing: as the computer is
    std::vector<Report> reports;
  };
  using Step = std::function<void()>;

  std::vector<Report> end_beside(const std::string& name);
  void start_work(std::unique_lock<std::mutex> lock);
  void work();
  Step next_step();
  void turn_now(Kind kind, Wish wish);

  const std::shared_ptr<platform::Seat> seat_;
  const async::Unfinished unfinished_;
  std::array<ProtectionSlot, 2> slots_;  // by kind; only for the thread that works

  std::mutex mutex_;
  bool is_working_ = false;
  async::Unfinished::Work work_;  // while something is on, or may be
  unsigned live_host_control_count_ = 0;
  bool locks_at_end_ = false;
  std::array<bool, 2> is_wanted_{};  // by kind
  std::array<Wish, 2> wishes_;       // by kind
  std::vector<Step> undo_at_end_;
  std::vector<Step> due_;  // of those above
  bool lock_is_due_ = false;
  std::map<std::string, std::vector<Report>> beside_;  // for whoever asked for what is being done beside all this
};

}  // namespace zelto::host
