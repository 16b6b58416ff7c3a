#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <memory>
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

/// What a program gets in place of this process's own.
struct Surroundings {
  std::map<std::string, std::optional<std::string>> environment;  // set, or with none left out
  std::filesystem::path folder;                                   // where it starts; empty: where this process is
  std::filesystem::path output_file;                              // takes both its streams, in the order of writing
  bool own_session = false;                                       // lives on when the session of this process ends
};

/// How a program ended, and the first bytes of what it wrote.
struct ProgramRun {
  std::optional<int> exit_code;  // none when its time was over
  std::string output;
  std::string errors;
};

/// Runs a program without input, and blocks until it ends. When its time is over, it is ended with all that it started;
/// what it leaves running after a timely end goes on alone. Throws `ProgramError`.
ProgramRun run_program(const CommandLine& command, Duration time_limit, std::size_t output_limit,
                       const Surroundings& surroundings = {});

/// Starts a program that may stay. False when it can't start, or when it fails within `patience`; nothing ever ends it.
bool launch_program(const CommandLine& command, Duration patience, const Surroundings& surroundings = {});

/// A program that was started and is watched. Letting go of it lets it run on.
class WatchedProgram {
public:
  /// Throws `ProgramError`.
  explicit WatchedProgram(const CommandLine& command, const Surroundings& surroundings = {});
  ~WatchedProgram();
  WatchedProgram(WatchedProgram&&) noexcept;
  WatchedProgram& operator=(WatchedProgram&&) noexcept;

  /// Its number in the system, which nobody else gets before its end was seen here.
  int id() const;

  /// Blocks until it ends, at most for `patience`. Its exit code; none while it still runs.
  std::optional<int> wait(Duration patience);

  void ask_to_end();

  /// Asks it to end. Once `patience` is over, it is ended with all that it started.
  void end(Duration patience);

private:
  class Watch;
  std::unique_ptr<Watch> watch_;
};

}  // namespace zelto::platform
