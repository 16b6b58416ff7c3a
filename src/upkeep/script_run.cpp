#include "upkeep/script_run.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/error.hpp"
#include "base/text.hpp"
#include "platform/scripts.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::chrono::seconds time_limit(15);
constexpr std::size_t output_limit = 32'768;

const char* failure_of(platform::ProgramError::Step step) {
  switch (step) {
    case platform::ProgramError::Step::start:
      return "Cannot start PowerShell";
    case platform::ProgramError::Step::wait:
      return "Script wait failed";
    case platform::ProgramError::Step::output:
      return "Script output failed";
  }
  return "";
}

/// The output before the errors, each beginning on a line of its own.
std::string joined_output(platform::ProgramRun run) {
  std::string joined = std::move(run.output);
  if (!run.errors.empty() && !joined.empty() && joined.back() != '\n') joined += '\n';
  joined += run.errors;
  joined.resize(std::min(joined.size(), output_limit));
  std::string text;
  append_repaired(text, joined);
  return std::string(trim(text));
}

}  // namespace

ScriptRun run_script(std::string script) try {
  platform::ProgramRun run =
      platform::run_program(platform::shell_command(std::move(script)), time_limit, output_limit);
  if (!run.exit_code) return {-1, "Script timed out after 15 seconds."};
  return {*run.exit_code, joined_output(std::move(run))};
} catch (const platform::ProgramError& error) {
  throw EngineError(fmt::format("{}: {}", failure_of(error.step), error.code().message()));
}

}  // namespace zelto::upkeep
