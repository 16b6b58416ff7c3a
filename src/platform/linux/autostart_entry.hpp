#pragma once

#include <string>
#include <string_view>

namespace zelto::platform {

inline constexpr std::string_view autostart_argument = "--autostart";

/// What tells a desktop to start the program at sign-in. Throws `EngineError` for a path that no entry can hold.
std::string autostart_entry(std::string_view program);

}  // namespace zelto::platform
