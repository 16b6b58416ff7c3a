#pragma once

namespace zelto::platform {

/// Keeps an open file from the processes that are forked from this one. They would keep alive what the system ties to
/// the file, such as a lock, also after this process has closed it or was killed. Drop it before the file is closed.
class KeptFromForks {
public:
  explicit KeptFromForks(int file);
  ~KeptFromForks();
  KeptFromForks(const KeptFromForks&) = delete;
  KeptFromForks& operator=(const KeptFromForks&) = delete;

private:
  const int file_;
};

}  // namespace zelto::platform
