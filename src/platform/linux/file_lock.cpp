#include "platform/file_lock.hpp"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

#include "platform/linux/descriptor.hpp"
#include "platform/linux/kept_from_forks.hpp"

namespace zelto::platform {
namespace {

struct LockedFile {
  explicit LockedFile(Descriptor opened) : file(std::move(opened)), kept(file) {}
  /// A process that was forked while the file was opened has it, too. Closing it here would not be enough.
  ~LockedFile() { ::flock(file, LOCK_UN); }

  const Descriptor file;
  const KeptFromForks kept;
};

FileLock lock(Descriptor opened, int how) {
  auto locked = std::make_shared<const LockedFile>(std::move(opened));
  while (locked->file >= 0 && ::flock(locked->file, how) != 0) {
    if (errno == EWOULDBLOCK) return nullptr;
    if (errno != EINTR) break;
  }
  return locked;
}

}  // namespace

FileLock lock_file(const std::filesystem::path& existing) {
  return lock(Descriptor(::open(existing.c_str(), O_RDONLY | O_CLOEXEC)), LOCK_EX);
}

FileLock try_lock_file(const std::filesystem::path& file) {
  return lock(Descriptor(::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)), LOCK_EX | LOCK_NB);
}

}  // namespace zelto::platform
