#include "platform/system_files.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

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

}  // namespace

bool keep_for_system(const std::filesystem::path& file) {
  return take_over(file) && set_rights(file, 0, 0600);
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

}  // namespace zelto::platform
