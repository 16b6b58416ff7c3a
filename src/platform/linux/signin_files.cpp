#include "platform/signin_files.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <exception>

#include "base/clock.hpp"
#include "platform/folders.hpp"
#include "platform/linux/descriptor.hpp"

namespace zelto::platform {

std::filesystem::path signin_settings_path() {
  return program_data_folder() / "signin-host.json";
}

std::filesystem::path signin_status_path() {
  return program_data_folder() / "signin-host-status.json";
}

std::filesystem::path machine_identity_public_key_path() {
  return program_data_folder() / "machine-identity.pub";
}

std::filesystem::path signin_session_marker_path() {
  return program_data_folder() / "session-active.json";
}

std::filesystem::path installed_signin_program_path() {
  return signin_program_folder() / "zelto-remote-signin";
}

std::filesystem::path signin_host_log_path() {
  return program_data_folder() / "signin-host.log";
}

void append_signin_host_log(std::string_view message) try {
  constexpr std::uintmax_t largest_log = 262'144;
  const std::filesystem::path file = signin_host_log_path();
  std::error_code ignored;
  const std::uintmax_t size = std::filesystem::file_size(file, ignored);
  if (!ignored && size > largest_log) {
    std::filesystem::rename(file, program_data_folder() / "signin-host.old.log", ignored);
  }
  const Descriptor log(::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, 0644));
  const std::string line = fmt::format("{} {}\n", unix_seconds(), message);
  if (log >= 0 && ::write(log, line.data(), line.size()) < 0) {
    // Nobody can be told.
  }
} catch (const std::exception&) {
  // The caller's work goes on without its line.
}

}  // namespace zelto::platform
