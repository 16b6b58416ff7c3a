#include "platform/helper_program.hpp"

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <optional>
#include <string>
#include <system_error>

#include "base/error.hpp"
#include "platform/running_program.hpp"

namespace zelto::platform {
namespace {

std::atomic<bool> has_separate_helper = false;

/// Whether the process is that program by now.
bool runs_program(int process, const std::filesystem::path& program) {
  std::ifstream command_line(fmt::format("/proc/{}/cmdline", process), std::ios::binary);
  std::string name;
  std::getline(command_line, name, '\0');
  return name == program;
}

/// Asks for the password, and then becomes the program.
WatchedProgram start_elevated(CommandLine command) try {
  command.insert(command.begin(), {"pkexec", "--disable-internal-agent"});
  return WatchedProgram(command);
} catch (const ProgramError&) {
  throw EngineError("Administrator step did not start");
}

}  // namespace

void enable_separate_helper_program() {
  has_separate_helper = true;
}

std::filesystem::path helper_program_path() {
  std::filesystem::path running = running_program();
  if (!has_separate_helper) return running;
  std::filesystem::path helper = running.parent_path() / "zelto-remote-helper";
  std::error_code failure;
  require(std::filesystem::is_regular_file(helper, failure),
          "The Zelto Remote helper program is missing; reinstall Zelto Remote");
  return helper;
}

void run_elevated_helper(const CommandLine& arguments, Duration patience) try {
  using namespace std::chrono_literals;
  constexpr int declined = 126;
  constexpr int not_authorized = 127;
  const std::filesystem::path helper = helper_program_path();
  CommandLine command = {helper};
  command.insert(command.end(), arguments.begin(), arguments.end());

  WatchedProgram step = start_elevated(std::move(command));
  std::optional<int> exit_code;
  while (!exit_code && !runs_program(step.id(), helper)) exit_code = step.wait(100ms);
  if (!exit_code) exit_code = step.wait(patience);
  require(exit_code != declined && exit_code != not_authorized, "Administrator approval was declined");
  require(exit_code == 0, "The administrator step failed");
} catch (const ProgramError&) {
  throw EngineError("The administrator step failed");
}

}  // namespace zelto::platform
