#include "platform/system_files.hpp"

#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "platform/linux/descriptor.hpp"

namespace zelto::platform {
namespace {

/// Never through a link: whoever could put one there would choose what changes hands.
bool take_over(const std::filesystem::path& file) {
  return ::fchownat(AT_FDCWD, file.c_str(), ::geteuid(), ::getegid(), AT_SYMLINK_NOFOLLOW) == 0;
}

bool set_rights(const std::filesystem::path& file, int kind, mode_t rights) {
  const Descriptor opened(::open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | kind));
  return opened >= 0 && ::fchmod(opened, rights) == 0;
}

/// Nobody else can open the copy, whatever they may do with the original.
bool copy_for_system(const std::filesystem::path& original, const std::filesystem::path& copy) {
  ::unlink(copy.c_str());  // left by an attempt that was stopped
  const Descriptor from(::open(original.c_str(), O_RDONLY | O_CLOEXEC));
  const Descriptor to(::open(copy.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (from < 0 || to < 0) return false;
  constexpr std::size_t piece = 1 << 30;
  ssize_t copied = 1;
  while (copied > 0) copied = ::sendfile(to, from, nullptr, piece);
  return copied == 0;
}

bool flush(const std::filesystem::path& file) {
  const Descriptor opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
  return opened >= 0 && ::fsync(opened) == 0;
}

}  // namespace

bool keep_for_system(const std::filesystem::path& file) {
  return take_over(file) && set_rights(file, 0, 0600);
}

bool keep_program_for_system(const std::filesystem::path& program) {
  return take_over(program) && set_rights(program, 0, 0700);
}

bool open_to_everybody(const std::filesystem::path& folder) {
  if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) return false;
  return take_over(folder) && set_rights(folder, O_DIRECTORY, 01777);
}

bool take_for_system(const std::filesystem::path& folder, const std::filesystem::path& left_alone) {
  bool took_all = take_over(folder);
  std::error_code failure;
  std::filesystem::recursive_directory_iterator entry(folder, failure);
  for (; !failure && entry != std::filesystem::recursive_directory_iterator(); entry.increment(failure)) {
    if (entry->path() == left_alone) {
      entry.disable_recursion_pending();
    } else if (!take_over(entry->path()) && errno != ENOENT) {  // others may clean up meanwhile
      took_all = false;
    }
  }
  return took_all && !failure && set_rights(folder, O_DIRECTORY, 0755);
}

bool replace_program(const std::filesystem::path& copy, const std::filesystem::path& program) {
  // Always under one name, so that an attempt that was stopped never takes room for good.
  const std::filesystem::path fresh = copy.parent_path() / ("." + copy.filename().string() + ".new");
  std::error_code failure;
  const bool is_whole = copy_for_system(program, fresh) && set_rights(fresh, 0, 0755) && flush(fresh);
  if (is_whole) std::filesystem::rename(fresh, copy, failure);
  if (is_whole && !failure) return flush(copy.parent_path());
  std::filesystem::remove(fresh, failure);
  return false;
}

}  // namespace zelto::platform
