#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/host_switches.hpp"
#include "session/engine_core.hpp"

namespace zelto::host {

/// What a viewer may ask a computer to do besides input, by the words of the session's protocol.
std::vector<std::string> known_host_actions();

/// Whether the text of an action has a form that hosts understand. They end the connection over any other.
bool is_proper_host_action(std::string_view action);

/// Those that this computer offers now. Blocks.
std::vector<std::string> supported_host_actions();

/// A session that controls this computer, for as long as this or a copy of it exists. With the last session everything
/// ends that host actions switched on.
class HostControl {
public:
  explicit HostControl(std::shared_ptr<HostSwitches> switches);

  /// Takes the text of an action, such as "lock" or "privacy:off", and never waits. Switches are turned in the order in
  /// which they were asked for.
  void run_host_action(const std::string& action, Report report) const;

  /// Tells of a failure on the standard error stream.
  void run_host_action(const std::string& action) const;

private:
  std::shared_ptr<HostSwitches> switches_;  // letting go of it ends the control
};

/// The host actions of an engine: `core.part<HostActions>()->begin_control()`.
class HostActions {
public:
  explicit HostActions(const session::EngineCore& core) : HostActions(core.seat, core.unfinished) {}
  HostActions(std::shared_ptr<platform::Seat> seat, async::Unfinished unfinished)
      : switches_(std::make_shared<HostSwitches>(std::move(seat), std::move(unfinished))) {}

  HostControl begin_control() const { return HostControl(switches_); }
  unsigned live_controls() const { return switches_->live_controls(); }

  /// The actions by which another program can go on with what sessions have switched on here.
  std::vector<std::string> lasting_actions() const { return switches_->lasting_actions(); }

  /// Tries again what could not be switched on, or has ended by itself.
  void renew() const { switches_->renew(); }

  /// Has this done, too, when the last control ends: features hide what they show to the person. It may block.
  void undo_at_end(std::function<void()> undo) const { switches_->undo_at_end(std::move(undo)); }

private:
  std::shared_ptr<HostSwitches> switches_;
};

}  // namespace zelto::host
