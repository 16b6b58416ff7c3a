#include "platform/file_lock.hpp"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

#include "platform/linux/descriptor.hpp"

namespace zelto::platform {
namespace {

FileLock lock(Descriptor file, int how) {
  while (file >= 0 && ::flock(file, how) != 0) {
    if (errno == EWOULDBLOCK) return nullptr;
    if (errno != EINTR) break;
  }
  return std::make_shared<const Descriptor>(std::move(file));
}

}  // namespace

FileLock lock_file(const std::filesystem::path& existing) {
  return lock(Descriptor(::open(existing.c_str(), O_RDONLY | O_CLOEXEC)), LOCK_EX);
}

FileLock try_lock_file(const std::filesystem::path& file) {
  return lock(Descriptor(::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)), LOCK_EX | LOCK_NB);
}

}  // namespace zelto::platform
