#include "platform/helper_program.hpp"

#include <atomic>
#include <system_error>

#include "base/error.hpp"

namespace zelto::platform {
namespace {

std::atomic<bool> has_separate_helper = false;

}  // namespace

void enable_separate_helper_program() {
  has_separate_helper = true;
}

std::filesystem::path helper_program_path() {
  std::error_code failure;
  std::filesystem::path running = std::filesystem::read_symlink("/proc/self/exe", failure);
  require(!failure, "Cannot locate Zelto Remote");
  if (!has_separate_helper) return running;
  std::filesystem::path helper = running.parent_path() / "zelto-remote-helper";
  require(std::filesystem::is_regular_file(helper, failure),
          "The Zelto Remote helper program is missing; reinstall Zelto Remote");
  return helper;
}

}  // namespace zelto::platform
