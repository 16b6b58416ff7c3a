#pragma once

#include <optional>
#include <string>

#include "base/clock.hpp"
#include "platform/console.hpp"
#include "platform/programs.hpp"

namespace zelto::helper {

/// Keeps one host running on the screen in front of the computer while access at the sign-in screen is turned on, and
/// tells the log of it. Blocks, for some seconds when a host has to end.
class HostKeeper {
public:
  /// Does what has become necessary, and tells how soon to look again.
  Duration look();

  void stop_host();

private:
  struct Host {
    platform::WatchedProgram program;
    platform::Console console;
    Instant since = SteadyClock::now();
  };

  void keep(std::optional<platform::Console> console);
  bool serves(const platform::Console& console);
  void start_host(platform::Console console);
  void dismiss_host(Duration patience);
  void see_off_host();

  std::optional<Host> host_;
  std::optional<Host> leaving_host_;  // may still be locking the desktop that it served
  Instant leaving_since_{};
  std::string last_status_;
  std::optional<Instant> console_is_missing_since_;
  std::optional<Instant> technician_seen_;
};

}  // namespace zelto::helper
