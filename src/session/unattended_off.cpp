#include "session/unattended_off.hpp"

#include <filesystem>
#include <optional>

#include "base/bytes.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::session {
namespace {

std::optional<std::filesystem::path> marker() {
  const auto folder = platform::identity_folder();
  return folder ? std::optional(*folder / "unattended-off") : std::nullopt;
}

}  // namespace

bool unattended_access_turned_off() {
  const auto file = marker();
  std::error_code unreadable;
  return file && std::filesystem::exists(*file, unreadable);
}

void set_unattended_off_marker(bool off) try {
  const auto file = marker();
  if (!file) return;
  if (!off) return platform::remove_file(*file);
  platform::create_private_folder(file->parent_path());
  platform::replace_file(*file, as_bytes("1"));
} catch (const platform::FileError&) {
  // The choice still holds for this run.
}

}  // namespace zelto::session
