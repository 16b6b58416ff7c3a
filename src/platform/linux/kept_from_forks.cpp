#include "platform/linux/kept_from_forks.hpp"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <mutex>
#include <set>

namespace zelto::platform {
namespace {

struct Files {
  std::mutex mutex;
  std::set<int> numbers;
};

/// In a forked process. Who still uses one of the numbers there must not meet another file.
void lead_nowhere(std::set<int>& files) {
  const int nowhere = ::open("/dev/null", O_RDWR | O_CLOEXEC);
  for (const int file : files) {
    if (::dup3(nowhere, file, O_CLOEXEC) < 0) ::close(file);
  }
  ::close(nowhere);
  files.clear();
}

Files& kept_files() {
  static Files& files = *new Files;  // never destroyed: threads go on while the process ends
  [[maybe_unused]] static const int prepared =
      ::pthread_atfork([] { files.mutex.lock(); }, [] { files.mutex.unlock(); },
                       [] {
                         lead_nowhere(files.numbers);
                         files.mutex.unlock();
                       });
  return files;
}

}  // namespace

KeptFromForks::KeptFromForks(int file) : file_(file) {
  Files& files = kept_files();
  const std::lock_guard lock(files.mutex);
  files.numbers.insert(file);
}

KeptFromForks::~KeptFromForks() {
  Files& files = kept_files();
  const std::lock_guard lock(files.mutex);
  files.numbers.erase(file_);
}

}  // namespace zelto::platform
