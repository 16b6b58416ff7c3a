#include "platform/printing.hpp"

#include <chrono>
#include <optional>
#include <string>

#include "platform/programs.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

/// What a program of the printing system wrote; nothing when it failed or isn't there.
std::optional<std::string> ask(const CommandLine& command) {
  try {
    ProgramRun run = run_program(command, 20s, 4096);
    return run.exit_code == 0 ? std::optional(std::move(run.output)) : std::nullopt;
  } catch (const ProgramError&) {
    return std::nullopt;
  }
}

/// The queue's name is the last word, whatever the language of the sentence. It holds no blanks.
std::string_view last_word(std::string_view line) {
  line = line.substr(0, line.find('\n'));
  return line.substr(line.find_last_of(' ') + 1);
}

}  // namespace

bool has_printer(std::string_view queue) {
  return ask({"lpstat", "-p", std::string(queue)}).has_value();
}

bool print_document(const std::filesystem::path& document, std::string_view never) {
  const auto usual_printer = ask({"lpstat", "-d"});
  if (usual_printer && last_word(*usual_printer) == never) return false;
  return ask({"lp", document.string()}).has_value();
}

bool open_document(const std::filesystem::path& document) {
  return launch_program({"xdg-open", document.string()}, 3s);
}

}  // namespace zelto::platform
