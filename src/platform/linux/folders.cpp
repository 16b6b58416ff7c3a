#include "platform/folders.hpp"

#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

#include "platform/files.hpp"

namespace zelto::platform {
namespace {

std::optional<std::filesystem::path> folder_of_variable(const char* name) {
  const char* value = std::getenv(name);
  if (value == nullptr || value[0] != '/') return std::nullopt;
  return std::filesystem::path(value);
}

/// As whom this thread opens files: not always as its process does.
uid_t file_account() {
  return static_cast<uid_t>(::setfsuid(static_cast<uid_t>(-1)));  // changes nothing, and tells what holds
}

/// For services and sign-in screens, which start without HOME.
std::optional<std::filesystem::path> home_of_account() {
  std::vector<char> buffer(16384);
  passwd entry{};
  passwd* found = nullptr;
  if (getpwuid_r(file_account(), &entry, buffer.data(), buffer.size(), &found) != 0 || found == nullptr)
    return std::nullopt;
  if (entry.pw_dir == nullptr || entry.pw_dir[0] != '/') return std::nullopt;
  return std::filesystem::path(entry.pw_dir);
}

std::optional<std::filesystem::path> inside(std::optional<std::filesystem::path> folder, const char* name) {
  if (!folder) return std::nullopt;
  return *folder / name;
}

/// The folder that the variable names, else the one at its usual place in the home.
std::optional<std::filesystem::path> base_folder(const char* variable, const char* usual_place) {
  if (auto folder = folder_of_variable(variable)) return folder;
  auto home = folder_of_variable("HOME");
  return inside(home ? home : home_of_account(), usual_place);
}

}  // namespace

std::optional<std::filesystem::path> user_data_folder() {
  return base_folder("XDG_DATA_HOME", ".local/share");
}

std::optional<std::filesystem::path> user_config_folder() {
  return base_folder("XDG_CONFIG_HOME", ".config");
}

std::optional<std::filesystem::path> identity_folder() {
  return inside(user_data_folder(), "Zelto-Remote-Vara-QA");
}

std::optional<std::filesystem::path> settings_folder() {
  const auto chosen = folder_of_variable("LOCALAPPDATA");
  return inside(chosen ? chosen : user_data_folder(), "Zelto Remote");
}

std::optional<std::filesystem::path> cache_folder() {
  const auto folder = inside(base_folder("XDG_CACHE_HOME", ".cache"), "Zelto Remote");
  if (!folder) return std::nullopt;
  try {
    create_private_folder(*folder);
  } catch (const FileError&) {
    return std::nullopt;
  }
  struct stat found{};
  const bool is_own = lstat(folder->c_str(), &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == file_account() &&
                      (found.st_mode & 077) == 0;
  return is_own ? folder : std::nullopt;
}

std::filesystem::path program_data_folder() {
  return folder_of_variable("ProgramData").value_or("/var/lib") / "zelto-remote";
}

std::filesystem::path signin_program_folder() {
  return folder_of_variable("ProgramFiles").value_or("/opt") / "zelto-remote-signin";
}

std::filesystem::path print_spool_folder() {
  return program_data_folder() / "print";
}

}  // namespace zelto::platform
