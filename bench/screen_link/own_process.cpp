/*
 * Forks, runs the action in the child and turns its exit status into a bool; a child ended by a
 * signal counts as failed too.
 */
#include "screen_link/own_process.hpp"

#include <fmt/format.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <exception>

#include "base/error.hpp"

namespace zelto::screen_link {

bool run_in_own_process(const std::function<void()>& action) {
  // Text still buffered at the fork would be printed by both processes.
  std::fflush(stdout);
  const pid_t process = fork();
  require(process >= 0, "A second process cannot be started");
  if (process == 0) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    int status = 0;
    try {
      action();
    } catch (const std::exception& error) {
      fmt::print(stderr, "{}\n", error.what());
      status = 1;
    }
    std::fflush(stdout);
    // Skips the exit handlers and static destructors inherited from the parent.
    _exit(status);
  }
  int status = 0;
  waitpid(process, &status, 0);
  return status == 0;
}

}  // namespace zelto::screen_link
