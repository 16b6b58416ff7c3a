#include "session/requests/unattended_off.hpp"

#include <chrono>
#include <filesystem>
#include <optional>

#include "base/bytes.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::session {
namespace {

constexpr const char* unattended_off = "unattended-off";
constexpr const char* one_time_password = "one-time-password";

std::optional<std::filesystem::path> marker(const char* name) {
  const auto folder = platform::identity_folder();
  return folder ? std::optional(*folder / name) : std::nullopt;
}

bool is_marked(const char* name) {
  const auto file = marker(name);
  std::error_code unreadable;
  return file && std::filesystem::exists(*file, unreadable);
}

void mark(const char* name, bool on) try {
  const auto file = marker(name);
  if (!file) return;
  if (!on) return platform::remove_file(*file);
  platform::create_private_folder(file->parent_path());
  try {
    platform::replace_file(*file, as_bytes("1"));
  } catch (const platform::FileError&) {
    platform::replace_file(*file, {});  // a full disk still takes a name, and nothing else counts
  }
} catch (const platform::FileError&) {
  // The choice still holds for this run.
}

}  // namespace

async::AsyncMutex& marker_gate() {
  [[clang::no_destroy]] static async::AsyncMutex gate;
  return gate;
}

bool unattended_access_turned_off() {
  return is_marked(unattended_off);
}

void set_unattended_off_marker(bool off) {
  mark(unattended_off, off);
}

bool one_time_password_wanted() {
  return is_marked(one_time_password);
}

void set_one_time_password_marker(bool wanted) {
  mark(one_time_password, wanted);
}

void end_one_time_password() {
  const auto file = marker(one_time_password);
  if (!file) return;
  std::error_code none;
  const auto wanted_at = std::filesystem::last_write_time(*file, none);
  const auto now = std::filesystem::file_time_type::clock::now();
  if (!none && now - wanted_at >= std::chrono::seconds(15)) mark(one_time_password, false);
}

}  // namespace zelto::session
