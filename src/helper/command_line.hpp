#pragma once

#include <span>
#include <string>

namespace zelto::helper {

/// Does the one thing that the command line asks for, and gives the exit code: 0, or 2 with a sentence on the standard
/// error stream. The program's name stands first.
int run_command_line(std::span<const std::string> arguments);

}  // namespace zelto::helper
