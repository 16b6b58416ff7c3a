#include "upkeep/agent_script.hpp"

#include <algorithm>
#include <exception>
#include <optional>
#include <string_view>
#include <utility>

#include "base/json.hpp"
#include "base/text.hpp"
#include "platform/files.hpp"
#include "platform/scripts.hpp"
#include "platform/temporary_folder.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::size_t longest_read = 16'384;
constexpr std::size_t longest_output = 16'320;
/// In a message a control character takes six bytes, and the service takes no message over 65,536.
constexpr std::size_t longest_json = 40'000;

bool fits(std::string_view text) {
  SecretText quoted;
  json::Writer(quoted).text(text);
  return text.size() <= longest_output && quoted.size() <= longest_json;
}

/// The longest beginning that fits and ends with a whole character.
std::string_view fitting_part(std::string_view text) {
  std::size_t fitting = 0;
  std::size_t beyond = text.size() + 1;
  while (beyond - fitting > 1) {
    const std::size_t middle = fitting + (beyond - fitting) / 2;
    (fits(text.substr(0, valid_utf8_length(text.substr(0, middle)))) ? fitting : beyond) = middle;
  }
  return text.substr(0, valid_utf8_length(text.substr(0, fitting)));
}

std::string_view read_output(const std::filesystem::path& file, std::optional<SecretBytes>& content) {
  try {
    content = platform::read_file(file, longest_read);
  } catch (const platform::FileError&) {
  }
  return content ? as_text(*content) : std::string_view();
}

}  // namespace

std::string agent_output_text(std::string_view output, bool was_stopped) {
  std::string text;
  append_repaired(text, output);
  if (was_stopped) text += "\n[stopped: time limit reached]";
  if (fits(text)) return text;
  return std::string(fitting_part(text)) + "\n[output shortened]";
}

ScriptRun run_agent_script(std::string script, std::chrono::seconds time_limit) try {
  const platform::TemporaryFolder folder;
  const std::filesystem::path file = folder.path() / "out.txt";
  std::int32_t exit_code = not_run_exit_code;
  try {
    // A script may hold a password. Everybody on the computer can read its command line, but not its environment.
    const platform::ProgramRun run = platform::run_program(
        platform::shell_command(R"(eval "unset ZELTO_SCRIPT; $ZELTO_SCRIPT")"), time_limit, 0,
        {.environment = {{"ZELTO_SCRIPT", std::move(script)}}, .folder = folder.path(), .output_file = file});
    exit_code = run.exit_code.value_or(stopped_exit_code);
  } catch (const platform::ProgramError& error) {
    if (error.step == platform::ProgramError::Step::start)
      return {not_run_exit_code, "The command could not be started"};
  }
  std::optional<SecretBytes> content;
  return {exit_code, agent_output_text(read_output(file, content), exit_code == stopped_exit_code)};
} catch (const std::exception&) {
  return {not_run_exit_code, "Cannot prepare the command"};
}

}  // namespace zelto::upkeep
