#include "platform/helper_program.hpp"

#include <atomic>
#include <system_error>

#include "base/error.hpp"
#include "platform/running_program.hpp"

namespace zelto::platform {
namespace {

std::atomic<bool> has_separate_helper = false;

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

}  // namespace zelto::platform
