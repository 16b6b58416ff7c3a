#pragma once

#include <optional>
#include <string>

#include "platform/console.hpp"
#include "platform/programs.hpp"

namespace zelto::helper {

/// Keeps one host running on the screen in front of the computer while access at the sign-in screen is turned on, and
/// tells the log of it. Blocks, for some seconds when a host has to end.
class HostKeeper {
public:
  /// Does what has become necessary. To be called every few seconds.
  void look();

  void stop_host();

private:
  struct Host {
    platform::WatchedProgram program;
    platform::Console console;
  };

  bool serves(const platform::Console& console);
  void start_host(platform::Console console);

  std::optional<Host> host_;
  std::string last_status_;
  bool console_was_missing_ = false;
};

}  // namespace zelto::helper
