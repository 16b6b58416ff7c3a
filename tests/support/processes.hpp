#pragma once

#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <vector>

namespace zelto::test {

/// Does the work in a process that dies before its first call to the system, then in one that dies before its second,
/// and so on until one comes to its end. After each death `check` looks at what is left and makes the start as it was.
/// Gives the number of deaths.
template <class Work, class Check>
int kill_at_each_step(Work work, Check check) {
  for (int steps = 0;; ++steps) {
    const pid_t process = ::fork();
    if (process == 0) {
      ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
      ::raise(SIGSTOP);
      work();
      ::_exit(0);
    }
    int status = 0;
    ::waitpid(process, &status, 0);
    ::ptrace(PTRACE_SETOPTIONS, process, nullptr, PTRACE_O_EXITKILL);
    for (int step = 0; step <= steps && WIFSTOPPED(status); ++step) {
      ::ptrace(PTRACE_SYSCALL, process, nullptr, nullptr);
      ::waitpid(process, &status, 0);
    }
    if (!WIFSTOPPED(status)) {
      EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0) << status;
      return steps;
    }
    ::kill(process, SIGKILL);
    ::waitpid(process, &status, 0);
    check();
    if (testing::Test::HasFailure()) return steps;
  }
}

/// Does the work in as many processes at once, each with its number, and gives the exit codes.
template <class Work>
std::vector<int> run_processes(int count, Work work) {
  int gate[2];
  EXPECT_EQ(::pipe(gate), 0);
  std::vector<pid_t> processes;
  for (int i = 0; i < count; ++i) {
    processes.push_back(::fork());
    if (processes.back() != 0) continue;
    // All begin in the moment in which the gate closes.
    char nothing;
    ::close(gate[1]);
    if (::read(gate[0], &nothing, 1) != 0) ::_exit(255);
    ::syscall(SYS_exit_group, work(i));  // `_exit` waits a second under the thread sanitizer
  }
  ::close(gate[0]);
  ::close(gate[1]);
  std::vector<int> codes;
  for (const pid_t process : processes) {
    int status = 0;
    ::waitpid(process, &status, 0);
    codes.push_back(WIFEXITED(status) ? WEXITSTATUS(status) : -1);
  }
  return codes;
}

}  // namespace zelto::test
