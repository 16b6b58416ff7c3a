#include "platform/running_program.hpp"

#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string_view>
#include <system_error>

#include "base/error.hpp"

namespace zelto::platform {
namespace {

std::vector<std::string> read_command_line() {
  std::ifstream file("/proc/self/cmdline", std::ios::binary);
  std::vector<std::string> words;
  for (std::string word; std::getline(file, word, '\0');) words.push_back(word);
  return words;
}

std::filesystem::path present_folder() {
  std::error_code missing;
  return std::filesystem::current_path(missing);
}

struct Start {
  std::vector<std::string> command = read_command_line();
  std::filesystem::path folder = present_folder();
};

/// Read when the library is loaded: an application may later write a title for its process over the command line, and
/// go to another folder. Never destroyed, since threads go on while the process ends.
const Start& start = *new Start;

/// The path of this program under the name by which it was called, as a shell finds it; else that of its file.
std::filesystem::path called_program(const std::filesystem::path& name) {
  const std::filesystem::path program = running_program();
  const char* const search_path = std::getenv("PATH");
  std::istringstream folders(name.has_parent_path() || search_path == nullptr ? "." : search_path);
  std::error_code failure;
  for (std::string folder; std::getline(folders, folder, ':');) {
    const std::filesystem::path path = start.folder / folder / name;
    if (std::filesystem::equivalent(path, program, failure)) return path;
  }
  return program;
}

}  // namespace

std::filesystem::path running_program() {
  std::error_code failure;
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", failure);
  require(!failure, "Cannot locate Zelto Remote");

  // So the system calls a program whose file was replaced since. The new one has the old name.
  std::string_view name = program.native();
  constexpr std::string_view replaced = " (deleted)";
  if (name.ends_with(replaced) && !std::filesystem::exists(program, failure)) name.remove_suffix(replaced.size());
  return name;
}

int process_id() {
  return ::getpid();
}

std::vector<std::string> start_command() {
  std::vector<std::string> words = start.command;
  if (!words.empty()) words.front() = called_program(words.front());
  return words;
}

std::filesystem::path start_folder() {
  return start.folder;
}

}  // namespace zelto::platform
