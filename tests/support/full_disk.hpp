#pragma once

#include <sys/resource.h>

#include <csignal>

namespace zelto::test {

/// As long as this is there, no file that the process writes can grow beyond some bytes, as if the disk were full.
class FullDisk {
public:
  explicit FullDisk(rlim_t largest_file = 0) {
    ::signal(SIGXFSZ, SIG_IGN);
    ::getrlimit(RLIMIT_FSIZE, &usual_);
    const rlimit full{largest_file, usual_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &usual_); }
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

private:
  rlimit usual_{};
};

}  // namespace zelto::test
