/*
 * Keeps two connection choices for the whole process and in a JSON file in the settings folder.
 * The file is read once, at the first use of any function here; after that, reading takes the
 * value from memory. Setting one changes the memory first, then writes both choices to the file
 * and adds a line to the log. Reading forgives a missing or broken file, while writing reports its
 * failure to the caller.
 */
#include "account/connection_prefs.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <optional>

#include "async/cell.hpp"
#include "base/error.hpp"
#include "base/json.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/log.hpp"

namespace zelto::account {
namespace {

constexpr std::uint32_t longest_idle_timeout = 480;

struct ConnectionPrefs {
  bool relay_only = false;
  std::uint32_t idle_timeout_minutes = 0;
};
// A field that is missing in the file keeps its default, so a file with only one of the two can be
// read.
constexpr auto json_record(json::Tag<ConnectionPrefs>) {
  return json::record(json::field("relay_only", &ConnectionPrefs::relay_only, json::defaulted),
                      json::field("idle_timeout_minutes", &ConnectionPrefs::idle_timeout_minutes, json::defaulted));
}

std::optional<std::filesystem::path> connection_prefs_path() {
  const auto folder = platform::settings_folder();
  if (!folder) return std::nullopt;
  return *folder / "connection-prefs.json";
}

/// What can't be read counts as never chosen.
ConnectionPrefs load_connection_prefs() try {
  constexpr std::size_t largest_file = 65'536;
  const auto path = connection_prefs_path();
  const auto text = path ? platform::read_file(*path, largest_file) : std::nullopt;
  // Without a folder, a file or readable JSON the defaults hold: no relay only, and 0 minutes.
  ConnectionPrefs prefs = text ? json::try_read<ConnectionPrefs>(*text).value_or(ConnectionPrefs{}) : ConnectionPrefs{};
  // The file may hold a number that no setter let through: 600 becomes 480.
  prefs.idle_timeout_minutes = std::min(prefs.idle_timeout_minutes, longest_idle_timeout);
  return prefs;
} catch (const platform::FileError&) {
  return {};
}

// Replaces the whole file, so it must be given both choices and not only the changed one. Failures
// of the file system become an EngineError that names the step.
void save_connection_prefs(const ConnectionPrefs& prefs) {
  const auto path = connection_prefs_path();
  if (!path) throw EngineError("Cannot determine preferences path");
  try {
    platform::create_private_folder(path->parent_path());
    platform::replace_file(*path, json::write(prefs, json::Layout::pretty).bytes());
  } catch (const platform::FileError& error) {
    const char* failure = error.step == platform::FileError::Step::create_folder ? "Cannot create preferences dir"
                                                                                 : "Cannot write preferences";
    throw EngineError(fmt::format("{}: {}", failure, error.code().message()));
  }
}

/// The choices of this process. Whoever reads one never waits for the disk, except at the first time.
struct CurrentPrefs {
  async::Cell<ConnectionPrefs> choices{load_connection_prefs()};
  // Held while changing and saving. Without it two setters could write in the other order than
  // they changed the memory, and the file would keep the older choices.
  std::mutex one_setter;
};

CurrentPrefs& current() {
  // Made by the first caller, while others that come at the same time wait. It is never destroyed,
  // so threads that still run when the process ends can go on reading it.
  [[clang::no_destroy]] static CurrentPrefs prefs;
  return prefs;
}

// Sets one field, which the pointer to member selects, so both setters share the order of steps.
// If saving fails, the exception goes to the caller, the new value still holds in this process,
// and the log gets no line.
template <class T>
void change(T ConnectionPrefs::* choice, T value, const std::string& log_line) {
  CurrentPrefs& prefs = current();
  const std::lock_guard lock(prefs.one_setter);
  prefs.choices.update([&](ConnectionPrefs& choices) { choices.*choice = value; });
  save_connection_prefs(prefs.choices.get());
  platform::append_log_line("settings", log_line);
}

}  // namespace

bool relay_only_pref() {
  return current().choices.get().relay_only;
}

void set_relay_only_pref(bool relay_only) {
  change(&ConnectionPrefs::relay_only, relay_only, fmt::format("relay_only={}", relay_only));
}

std::uint32_t idle_timeout_pref() {
  return current().choices.get().idle_timeout_minutes;
}

void set_idle_timeout_pref(std::uint32_t minutes) {
  // Limited before it is stored and logged, so memory, file and log agree: for 600 all three say
  // 480.
  const std::uint32_t limited = std::min(minutes, longest_idle_timeout);
  change(&ConnectionPrefs::idle_timeout_minutes, limited, fmt::format("idle_timeout_minutes={}", limited));
}

}  // namespace zelto::account
