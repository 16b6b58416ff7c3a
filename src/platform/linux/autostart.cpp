#include "platform/autostart.hpp"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

#include "base/error.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/linux/autostart_entry.hpp"
#include "platform/running_program.hpp"

namespace zelto::platform {
namespace {

std::optional<std::filesystem::path> entry_file() {
  const auto folder = user_config_folder();
  if (!folder) return std::nullopt;
  return *folder / "autostart" / "zelto-remote.desktop";
}

/// How the application was started. An interpreter would not know its program without the arguments, and they may name
/// what lies in the folder where that was.
CommandLine repeated_start() {
  CommandLine command = start_command();
  std::erase(command, autostart_argument);
  const std::filesystem::path folder = start_folder();
  std::error_code missing;
  const bool needs_folder = std::ranges::any_of(command, [&](const std::filesystem::path& word) {
    return word.is_relative() && std::filesystem::exists(folder / word, missing);
  });
  if (needs_folder) {
    command.insert(command.begin(), {"env", "--chdir=" + folder.native()});
  }
  return command;
}

}  // namespace

void set_autostart(bool enable) {
  if (!enable && !autostart_enabled()) return;
  const std::string entry = enable ? autostart_entry(repeated_start()) : "";
  try {
    const auto file = entry_file();
    if (!file) throw EngineError("Cannot change the startup setting");
    if (!enable) return remove_file(*file);
    create_private_folder(file->parent_path());
    replace_file(*file, as_bytes(entry));
  } catch (const FileError&) {
    throw EngineError("Cannot change the startup setting");
  }
}

bool autostart_enabled() try {
  const auto file = entry_file();
  const auto entry = file ? read_file(*file, 65'536) : std::nullopt;
  if (!entry) return false;
  // The settings of some desktops switch an entry off by hiding it, others by a key such as
  // "X-GNOME-Autostart-enabled".
  const std::string_view text = as_text(*entry);
  return text.find("\nHidden=true") == std::string_view::npos &&
         text.find("-Autostart-enabled=false") == std::string_view::npos;
} catch (const FileError&) {
  return false;
}

bool launched_with_autostart() {
  return std::ranges::count(start_command(), autostart_argument) != 0;
}

}  // namespace zelto::platform
