#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "platform/failure.hpp"

// What a service of the system, which has no screen of its own, knows of the one in front of the computer. All of these
// block for some seconds at most, also when a server does not answer.
namespace zelto::platform {

/// The X server that the screen and the keyboard of this computer belong to now.
struct Console {
  std::uint32_t number = 0;              // the server's
  std::string display;                   // what programs call it
  std::filesystem::path authority;       // the file with its password; empty when it wants none, or does not answer now
  bool has_user = false;                 // somebody has signed in there
  std::optional<std::uint32_t> account;  // whose session it is; most sign-in screens have one, too
};

/// None while a text console or Wayland is in front.
std::optional<Console> present_console();

/// The session on this X server, in front or not, for those of which the login service knows only the terminal. Empty
/// when there is none.
std::string session_by_terminal(std::string_view display);

/// Presses Ctrl+Alt+Del there, as a person would.
Result<void> press_ctrl_alt_del(const Console& console);

/// Lets go of every key and button that a program pressed there and left down when it ended.
void release_pressed_keys(const Console& console);

/// Whether the one at the other end of a local socket uses this computer now: it has a session here, in front and not
/// from afar. The system itself always counts.
bool comes_from_present_person(int socket);

}  // namespace zelto::platform
