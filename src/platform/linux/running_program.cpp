#include "platform/running_program.hpp"

#include <unistd.h>

#include <fstream>
#include <string_view>
#include <system_error>

#include "base/error.hpp"

namespace zelto::platform {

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
  std::ifstream command_line("/proc/self/cmdline", std::ios::binary);
  std::vector<std::string> words;
  std::string word;
  while (std::getline(command_line, word, '\0')) words.push_back(word);
  return words;
}

}  // namespace zelto::platform
