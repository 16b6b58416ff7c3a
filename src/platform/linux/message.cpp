#include "platform/message.hpp"

#include <pthread.h>

#include <csignal>

namespace zelto::platform {

void write_message(std::FILE* stream, std::string_view line) noexcept {
  // A pipe without a reader answers with a signal that would end the application. It is kept back and taken.
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  sigset_t before;
  sigset_t pending;
  pthread_sigmask(SIG_BLOCK, &broken_pipe, &before);
  sigpending(&pending);

  std::fprintf(stream, "%.*s\n", static_cast<int>(line.size()), line.data());
  std::fflush(stream);

  constexpr timespec no_time{};
  if (sigismember(&pending, SIGPIPE) == 0) sigtimedwait(&broken_pipe, nullptr, &no_time);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

}  // namespace zelto::platform
