#include "platform/session_marker.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/linux/descriptor.hpp"

namespace zelto::platform {
namespace {

// Nobody can look into the folders of others. So everybody has a second marker in a shared folder, named after the
// user's number; its owner and its time say everything.
constexpr std::string_view shared_prefix = "zelto-remote-session-";

std::filesystem::path shared_marker() {
  return std::filesystem::path("/tmp") / fmt::format("{}{}", shared_prefix, ::geteuid());
}

void write_markers(const std::filesystem::path& own) {
  const Descriptor shared(
      ::open(shared_marker().c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600));
  if (shared >= 0) ::futimens(shared, nullptr);
  create_private_folder(own.parent_path());
  replace_file(own, as_bytes(fmt::format(R"({{"at":{}}})", unix_seconds())), Flush::no);
}

void remove_markers(const std::filesystem::path& own) {
  ::unlink(shared_marker().c_str());
  ::unlink(own.c_str());
}

bool marks_session_of_another(const std::filesystem::path& file) {
  constexpr std::int64_t longest_age = 90;
  const std::string name = file.filename().string();
  if (!name.starts_with(shared_prefix)) return false;
  uid_t user = 0;
  const char* end = name.data() + name.size();
  const auto [rest, error] = std::from_chars(name.data() + shared_prefix.size(), end, user);
  if (error != std::errc() || rest != end || user == ::geteuid()) return false;

  struct stat info{};
  if (::lstat(file.c_str(), &info) != 0 || !S_ISREG(info.st_mode) || info.st_uid != user) return false;
  return std::time(nullptr) - info.st_mtim.tv_sec <= longest_age;
}

}  // namespace

std::optional<std::filesystem::path> user_session_marker_path() {
  const auto folder = settings_folder();
  if (!folder) return std::nullopt;
  return *folder / "session-active.json";
}

void write_user_session_marker(bool session_active) try {
  static std::mutex one_writer;
  static SessionMarkerSchedule schedule;
  const auto file = user_session_marker_path();
  if (!file) return;
  const std::lock_guard lock(one_writer);
  const auto step = schedule.next(session_active, BootClock::now());
  if (step == SessionMarkerSchedule::Step::write) write_markers(*file);
  if (step == SessionMarkerSchedule::Step::remove) remove_markers(*file);
} catch (const FileError&) {
  // The next call is soon enough.
}

bool another_user_session_active(const std::filesystem::path& shared_folder) {
  std::error_code unreadable;
  for (std::filesystem::directory_iterator entry(shared_folder, unreadable), end; entry != end;
       entry.increment(unreadable)) {
    if (marks_session_of_another(entry->path())) return true;
  }
  return false;
}

}  // namespace zelto::platform
