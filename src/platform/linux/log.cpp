#include "platform/log.hpp"

#include <fmt/format.h>

#include <mutex>

#include "base/clock.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::platform {
namespace {

constexpr std::uintmax_t rotation_size = 5'242'880;

/// Keeps three older generations; what can't be renamed stays where it is.
void rotate(const std::filesystem::path& file) {
  std::error_code ignored;
  const auto generation = [&](int number) { return std::filesystem::path(file).concat(fmt::format(".{}", number)); };
  std::filesystem::rename(generation(2), generation(3), ignored);
  std::filesystem::rename(generation(1), generation(2), ignored);
  std::filesystem::rename(file, generation(1), ignored);
}

}  // namespace

std::optional<std::filesystem::path> log_folder_path() {
  const auto folder = settings_folder();
  if (!folder) return std::nullopt;
  return *folder / "logs";
}

std::string log_timestamp_now() {
  return format_utc_timestamp(unix_seconds());
}

void append_log_line(std::string_view category, std::string_view message) try {
  const auto folder = log_folder_path();
  if (!folder) return;
  const std::string masked = redact_log_secrets(message);

  static std::mutex one_writer;
  const std::lock_guard lock(one_writer);
  try {
    create_private_folder(*folder);
  } catch (const FileError&) {
  }
  const std::filesystem::path file = *folder / "zelto-remote.log";
  std::error_code unreadable;
  const std::uintmax_t size = std::filesystem::file_size(file, unreadable);
  if (!unreadable && size >= rotation_size) rotate(file);

  append_to_file(file, fmt::format("{} [{}] {}\n", log_timestamp_now(), category, masked));
} catch (const std::exception&) {
  // The caller's work goes on without its line.
}

}  // namespace zelto::platform
