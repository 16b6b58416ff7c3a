/*
 * Starts this same program again through /proc/self/exe, with its standard output on a pipe and
 * the introduction socket at a fixed number. The destructor ends the process, reaps it and closes
 * the pipe.
 */
#include "screen_link/role_process.hpp"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include "base/error.hpp"
#include "screen_link/roles.hpp"

extern char** environ;

namespace zelto::screen_link {

RoleProcess::RoleProcess(const std::vector<std::string>& arguments, int introduction) {
  int output[2];
  // Both ends close by themselves in the new program. The copies made by adddup2 lack that flag,
  // so standard output stays open there.
  require(pipe2(output, O_CLOEXEC) == 0, "There is no pipe to be had");
  std::vector<char*> pointers{const_cast<char*>("screen_link")};
  for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
  pointers.push_back(nullptr);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, introduction, introduction_socket);
  const int failure = posix_spawn(&process_, "/proc/self/exe", &actions, nullptr, pointers.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  // Without this the reader of output_ would not see the end of the stream when the process ends.
  close(output[1]);
  output_ = output[0];
  require(failure == 0, "A second process cannot be started");
}

RoleProcess::~RoleProcess() {
  kill(process_, SIGTERM);
  waitpid(process_, nullptr, 0);
  close(output_);
}

Duration RoleProcess::cpu_time() const {
  clockid_t clock{};
  timespec time{};
  // Gives zero when the process has no clock to be read.
  if (clock_getcpuclockid(process_, &clock) == 0) clock_gettime(clock, &time);
  return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace zelto::screen_link
