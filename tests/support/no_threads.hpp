#pragma once

#include <sys/resource.h>
#include <unistd.h>

namespace zelto::test {

/// While one exists, the system gives this process no thread.
class NoThreads {
public:
  NoThreads() {
    ::getrlimit(RLIMIT_NPROC, &usual_);
    const rlimit none{0, usual_.rlim_max};
    ::setrlimit(RLIMIT_NPROC, &none);
    ::setresuid(nobody, nobody, user_);  // the limit does not hold for root
  }
  ~NoThreads() {
    ::setresuid(user_, user_, user_);
    ::setrlimit(RLIMIT_NPROC, &usual_);
  }
  NoThreads(const NoThreads&) = delete;
  NoThreads& operator=(const NoThreads&) = delete;

private:
  static constexpr uid_t nobody = 65534;
  const uid_t user_ = ::getuid();
  rlimit usual_{};
};

}  // namespace zelto::test
