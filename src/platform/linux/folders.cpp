#include "platform/folders.hpp"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

namespace zelto::platform {
namespace {

std::optional<std::filesystem::path> folder_of_variable(const char* name) {
  const char* value = std::getenv(name);
  if (value == nullptr || value[0] != '/') return std::nullopt;
  return std::filesystem::path(value);
}

/// For services and sign-in screens, which start without HOME.
std::optional<std::filesystem::path> home_of_account() {
  std::vector<char> buffer(16384);
  passwd entry{};
  passwd* found = nullptr;
  if (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || found == nullptr) return std::nullopt;
  if (entry.pw_dir == nullptr || entry.pw_dir[0] != '/') return std::nullopt;
  return std::filesystem::path(entry.pw_dir);
}

std::optional<std::filesystem::path> inside(std::optional<std::filesystem::path> folder, const char* name) {
  if (!folder) return std::nullopt;
  return *folder / name;
}

}  // namespace

std::optional<std::filesystem::path> user_data_folder() {
  if (auto folder = folder_of_variable("XDG_DATA_HOME")) return folder;
  auto home = folder_of_variable("HOME");
  return inside(home ? home : home_of_account(), ".local/share");
}

std::optional<std::filesystem::path> identity_folder() {
  return inside(user_data_folder(), "Zelto-Remote-Vara-QA");
}

std::optional<std::filesystem::path> settings_folder() {
  const auto chosen = folder_of_variable("LOCALAPPDATA");
  return inside(chosen ? chosen : user_data_folder(), "Zelto Remote");
}

}  // namespace zelto::platform
