/*
 * Starts a script in mount, process and IPC namespaces of its own and reaches into them from
 * outside: to files through `/proc/<number>/root`, and to programs through `nsenter`. Both ways
 * rest on the number of the first process in there, which the constructor waits for together with
 * the file `run/ready`. `bring_to_front` writes the files of login sessions below `run/systemd`
 * and remembers the login, so that the next call can mark it as inactive.
 */
#include "support/own_computer.hpp"

#include <fmt/format.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <thread>
#include <vector>

#include "base/error.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

/// Asked at once: later a test may have made this process the root of a network of its own.
const bool is_root = ::geteuid() == 0;

pid_t start(const fs::path& folder) {
  std::vector<std::string> words = {"unshare", "--mount",
                                    "--pid",   "--ipc",
                                    "--fork",  "--kill-child",
                                    "python3", ZELTO_TEST_COMPUTER,
                                    folder,    ZELTO_TEST_CERTIFICATE};
  // Made before the fork: in a program with threads, the child should do little more than exec.
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  // The child is killed when the thread that forked it ends, and `--kill-child` then takes the
  // script along. As the script is the first process of its namespace, everything else in there
  // dies with it.
  const pid_t process = ::fork();
  if (process != 0) return process;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  ::execvp(arguments[0], arguments.data());
  ::_exit(127);
}

// `unshare` forks the script, so its child is the script, numbered as seen from here. Empty as
// long as there is none.
std::string first_child(pid_t process) {
  std::ifstream children(fmt::format("/proc/{0}/task/{0}/children", process));
  std::string child;
  children >> child;
  return child;
}

void write(const fs::path& file, const std::string& text) {
  fs::create_directories(file.parent_path());
  std::ofstream(file) << text;
}

}  // namespace

OwnComputer::OwnComputer(const fs::path& folder) {
  require(is_root, "Only root can start a computer of the tests' own");
  fs::create_directories(folder);
  process_ = start(folder);
  const Instant end = SteadyClock::now() + 20s;
  std::error_code not_yet;
  // The order of the two tests matters: `root_` is empty as long as the number is, and `run/ready`
  // would then be looked for in the current folder.
  while (first_process_.empty() || !fs::exists(root_ / "run/ready", not_yet)) {
    // `waitpid` gives 0 while the child runs, so a child that has ended stops the wait at once,
    // not after 20 seconds.
    require(SteadyClock::now() < end && ::waitpid(process_, nullptr, WNOHANG) == 0, "The computer did not start");
    std::this_thread::sleep_for(20ms);
    first_process_ = first_child(process_);
    root_ = "/proc/" + first_process_ + "/root";
  }
}

OwnComputer::~OwnComputer() {
  ::kill(process_, SIGKILL);
  ::waitpid(process_, nullptr, 0);
}

void OwnComputer::put_program(const fs::path& program, const fs::path& place) const {
  // Joining an absolute path would drop `root_`. Without its leading slash, `/usr/bin/x` ends up
  // at `/proc/<number>/root/usr/bin/x`.
  const fs::path copy = root_ / place.relative_path();
  fs::create_directories(copy.parent_path());
  fs::copy_file(program, copy, fs::copy_options::overwrite_existing);
  fs::permissions(copy, fs::perms(0755));
}

/// Leaks are looked for elsewhere: what the libraries are known to keep stands in a file that is not there.
platform::CommandLine OwnComputer::inside(const platform::CommandLine& command) const {
  platform::CommandLine whole = {"nsenter",
                                 "--target",
                                 first_process_,
                                 "--mount",
                                 "--pid",
                                 "--ipc",
                                 "--root",
                                 "--wdns=/",
                                 "env",
                                 "--ignore-environment",
                                 "PATH=/usr/sbin:/usr/bin:/sbin:/bin",
                                 "ASAN_OPTIONS=detect_leaks=0"};
  // `env` takes leading words such as `NAME=value` as variables and the first other word as the
  // program, so a command may bring its own variables.
  whole.insert(whole.end(), command.begin(), command.end());
  return whole;
}

platform::ProgramRun OwnComputer::run(const platform::CommandLine& command, Duration limit) const {
  return platform::run_program(inside(command), limit, 100'000);
}

void OwnComputer::write_session(const Login& login, bool is_active) const {
  write(
      root_ / "run/systemd/sessions" / login.session,
      fmt::format(
          "UID={}\nUSER=somebody\nACTIVE={}\nSTATE={}\nREMOTE=0\nTYPE={}\nCLASS={}\nSEAT=seat0\nVTNR={}\nDISPLAY={}\n",
          login.account, is_active ? 1 : 0, is_active ? "active" : "online", login.type, login.kind, login.terminal,
          login.display));
  // One file for each account: logins that share an account overwrite each other here, and the
  // last one written stands.
  write(root_ / "run/systemd/users" / std::to_string(login.account),
        fmt::format("NAME=somebody\nSTATE={0}\nSESSIONS={1}\nACTIVE_SESSIONS={2}\n", is_active ? "active" : "online",
                    login.session, is_active ? login.session : ""));
}

void OwnComputer::bring_to_front(const Login& login) {
  // The old session goes first. If both have the same account, the user file has to end up with
  // the active one.
  if (!front_.session.empty()) write_session(front_, false);
  write_session(login, true);
  write(root_ / "run/systemd/seats/seat0",
        fmt::format("IS_SEAT0=1\nCAN_MULTI_SESSION=1\nCAN_TTY=1\nCAN_GRAPHICAL=1\nACTIVE={0}\nACTIVE_UID={1}\n"
                    "SESSIONS={0}\nUIDS={1}\n",
                    login.session, login.account));
  front_ = login;
}

}  // namespace zelto::test
