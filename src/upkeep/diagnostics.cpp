#include "upkeep/diagnostics.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "account/connection_prefs.hpp"
#include "base/error.hpp"
#include "base/product.hpp"
#include "base/text.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/log.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::size_t log_tail_size = 153'600;
constexpr std::size_t performance_tail_size = 51'200;

/// Empty when the file can't be read.
std::string read_text_tail(const std::filesystem::path& file, std::size_t limit) try {
  std::string text;
  if (const auto tail = platform::read_file_tail(file, limit)) append_repaired(text, as_text(*tail));
  return text;
} catch (const platform::FileError&) {
  return "";
}

/// Lines can have come into the log by other ways than ours.
std::string without_secrets(std::string_view log) {
  std::string text;
  while (!log.empty()) {
    const std::size_t end = std::min(log.find('\n'), log.size());
    text += platform::redact_log_secrets(log.substr(0, end)) + '\n';
    log.remove_prefix(std::min(end + 1, log.size()));
  }
  return text;
}

std::string or_else(std::string text, std::string_view placeholder) {
  return text.empty() ? std::string(placeholder) : std::move(text);
}

std::string report(std::string_view version, const std::filesystem::path& log_folder) {
  const std::string log = read_text_tail(log_folder / "zelto-remote.log", log_tail_size);
  const std::string performance = read_text_tail(log_folder.parent_path() / "perf.log", performance_tail_size);
  return fmt::format(
      "=== Zelto Remote Diagnostics ===\n"
      "Generated: {}\n"
      "Version:   {}\n"
      "OS / Arch: {} / x86_64\n"
      "Relay-only policy: {}\n"
      "Idle timeout (min): {}\n"
      "\n--- Application Log (tail) ---\n{}"
      "\n--- Performance Log (tail) ---\n{}",
      platform::log_timestamp_now(), version, product::platform, account::relay_only_pref(),
      account::idle_timeout_pref(), or_else(without_secrets(log), "(no log entries yet)\n"),
      or_else(performance, "(no perf entries)\n"));
}

}  // namespace

DiagnosticsFile export_diagnostics(std::string_view version) try {
  const std::filesystem::path folder = require(platform::log_folder_path(), "Cannot determine log directory");
  std::string time = platform::log_timestamp_now();
  std::ranges::replace(time, ':', '-');
  const std::string file = folder / fmt::format("zelto-remote-diagnostics-{}.txt", time);
  const std::string text = report(version, folder);
  platform::create_private_folder(folder);
  platform::replace_file(file, as_bytes(text));
  platform::append_log_line("diagnostics", fmt::format("exported {}", file));
  return {file, text.size(), folder};
} catch (const platform::FileError& error) {
  const char* failure = error.step == platform::FileError::Step::create_folder ? "Cannot create log directory"
                                                                               : "Cannot write diagnostics";
  throw EngineError(fmt::format("{}: {}", failure, error.code().message()));
}

}  // namespace zelto::upkeep
