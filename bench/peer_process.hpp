#pragma once

#include <unistd.h>

#include <cstdlib>
#include <ctime>
#include <string>
#include <string_view>

namespace zelto {

/// The road by which the two processes of a benchmark talk about their work.
class Road {
public:
  explicit Road(int socket) : socket_(socket) {}

  void send(std::string_view text) const {
    if (write(socket_, text.data(), text.size()) < 0) std::abort();
  }
  /// Empty when the other process is gone.
  std::string receive() const {
    std::string text(65'536, '\0');
    const ssize_t size = read(socket_, text.data(), text.size());
    text.resize(size > 0 ? static_cast<std::size_t>(size) : 0);
    return text;
  }

private:
  int socket_;
};

/// What a process has used of the processor until now.
inline double cpu_seconds(pid_t process) {
  clockid_t clock;
  timespec time = {};
  if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

}  // namespace zelto
