#pragma once

#include <optional>
#include <span>
#include <string_view>

namespace zelto::engine {

/// Answers a command line that asks for something without a window, and gives the process's exit code. Nothing when the
/// application is to start as usual. The program's name stands first.
std::optional<int> run_command_line(std::span<const std::string_view> arguments);

}  // namespace zelto::engine
