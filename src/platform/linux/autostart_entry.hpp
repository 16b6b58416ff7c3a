#pragma once

#include <string>
#include <string_view>

#include "platform/programs.hpp"

namespace zelto::platform {

inline constexpr std::string_view autostart_argument = "--autostart";

/// What tells a desktop to start the program at sign-in, with `autostart_argument` behind its own. Throws `EngineError`
/// for a path that no entry can hold.
std::string autostart_entry(const CommandLine& command);

}  // namespace zelto::platform
