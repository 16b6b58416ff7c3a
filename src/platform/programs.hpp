#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "base/clock.hpp"

namespace zelto::platform {

/// A program and its arguments, each handed over as it is: no shell reads them. The program is looked up in PATH.
using CommandLine = std::vector<std::string>;

/// Says what went wrong with another program, and with which error of the system.
class ProgramError : public std::system_error {
public:
  enum class Step { start, wait, output };

  ProgramError(Step step, int error) : std::system_error(error, std::system_category()), step(step) {}

  const Step step;
};

/// How a program ended, and the first bytes of what it wrote.
struct ProgramRun {
  std::optional<int> exit_code;  // none when its time was over
  std::string output;
  std::string errors;
};

/// Runs a program without input, and blocks until it ends. When its time is over, it is ended with all that it started;
/// what it leaves running after a timely end goes on alone. Throws `ProgramError`.
ProgramRun run_program(const CommandLine& command, Duration time_limit, std::size_t output_limit);

/// Starts a program that may stay. False when it can't start, or when it fails within `patience`; nothing ever ends it.
bool launch_program(const CommandLine& command, Duration patience);

}  // namespace zelto::platform
