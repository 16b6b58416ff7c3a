#include "platform/programs.hpp"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>
#include <mutex>
#include <utility>

#include "platform/linux/descriptor.hpp"

extern "C" {
#include <sys/pidfd.h>  // says nothing of C++ itself
}

namespace zelto::platform {
namespace {

using Step = ProgramError::Step;

/// Collects what a program writes into one of its streams. What exceeds the limit is read and dropped, so that a
/// talkative program never waits for us.
class Collector {
public:
  explicit Collector(std::size_t limit) : limit_(limit) {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw ProgramError(Step::start, errno);
    read_ = Descriptor(ends[0]);
    write_ = Descriptor(ends[1]);
  }

  int write_end() const { return write_; }
  void close_write_end() { write_ = Descriptor(); }
  int read_end() const { return read_; }  // -1 after the end of the stream

  /// Only when something can be read.
  void read_some() { read(buffer_.size()); }

  /// Takes what is there and doesn't wait for more: others may hold the stream open.
  std::string finish() {
    int available = 0;
    if (read_ >= 0) ::ioctl(read_, FIONREAD, &available);
    for (auto rest = static_cast<std::size_t>(available); rest > 0 && read_ >= 0;) rest -= read(rest);
    return std::move(text_);
  }

private:
  std::size_t read(std::size_t most) {
    const ssize_t size = ::read(read_, buffer_.data(), std::min(most, buffer_.size()));
    if (size < 0 && errno == EINTR) return 0;
    if (size < 0) throw ProgramError(Step::output, errno);
    if (size == 0) read_ = Descriptor();
    text_.append(buffer_.data(), std::min(static_cast<std::size_t>(size), limit_ - text_.size()));
    return static_cast<std::size_t>(size);
  }

  std::size_t limit_;
  Descriptor read_;
  Descriptor write_;
  std::string text_;
  std::array<char, 16384> buffer_;
};

/// What posix_spawn reads of its settings; each is released with it.
struct SpawnAttributes {
  SpawnAttributes() { posix_spawnattr_init(&value); }
  ~SpawnAttributes() { posix_spawnattr_destroy(&value); }
  SpawnAttributes(const SpawnAttributes&) = delete;
  posix_spawnattr_t value;
};
struct SpawnFiles {
  SpawnFiles() { posix_spawn_file_actions_init(&value); }
  ~SpawnFiles() { posix_spawn_file_actions_destroy(&value); }
  SpawnFiles(const SpawnFiles&) = delete;
  posix_spawn_file_actions_t value;
};

/// This process's environment with the changes that a program shall find.
std::vector<std::string> environment_with(const std::map<std::string, std::optional<std::string>>& changes) {
  std::vector<std::string> lines;
  for (char** line = environ; line != nullptr && *line != nullptr; ++line) {
    const char* end = std::strchr(*line, '=');
    if (end == nullptr || !changes.contains(std::string(static_cast<const char*>(*line), end)))
      lines.emplace_back(*line);
  }
  for (const auto& [name, value] : changes) {
    if (value) lines.push_back(name + '=' + *value);
  }
  return lines;
}

std::vector<char*> as_arguments(const std::vector<std::string>& texts) {
  std::vector<char*> arguments;
  for (const std::string& text : texts) {
    // The program would see the text only up to there.
    if (text.find('\0') != std::string::npos) throw ProgramError(Step::start, EINVAL);
    arguments.push_back(const_cast<char*>(text.c_str()));
  }
  arguments.push_back(nullptr);
  return arguments;
}

/// Another program of ours, first in a process group of its own.
class Process {
public:
  /// `output` and `errors` count where the surroundings name no file.
  Process(const CommandLine& command, const Surroundings& surroundings, int output, int errors) {
    // The application may have changed what a program inherits: signals that it ignores, files that it left open.
    SpawnAttributes attributes;
    sigset_t signals;
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes.value, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes.value, &signals);
    posix_spawnattr_setpgroup(&attributes.value, 0);
    // The first of a session is the first of a group, too, and may not ask for it again.
    const int group = surroundings.own_session ? POSIX_SPAWN_SETSID : POSIX_SPAWN_SETPGROUP;
    posix_spawnattr_setflags(&attributes.value,
                             static_cast<short>(POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | group));

    SpawnFiles files;
    if (surroundings.output_file.empty()) {
      posix_spawn_file_actions_adddup2(&files.value, output, STDOUT_FILENO);
      posix_spawn_file_actions_adddup2(&files.value, errors, STDERR_FILENO);
    } else {
      posix_spawn_file_actions_addopen(&files.value, STDOUT_FILENO, surroundings.output_file.c_str(),
                                       O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW, 0600);
      posix_spawn_file_actions_adddup2(&files.value, STDOUT_FILENO, STDERR_FILENO);
    }
    posix_spawn_file_actions_addopen(&files.value, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files.value, STDERR_FILENO + 1);
    if (!surroundings.folder.empty()) {
      posix_spawn_file_actions_addchdir_np(&files.value, surroundings.folder.c_str());
    }

    const std::vector<char*> arguments = as_arguments(command);
    const std::vector<std::string> lines = environment_with(surroundings.environment);
    const std::vector<char*> environment = as_arguments(lines);
    const int error =
        ::posix_spawnp(&id_, arguments[0], &files.value, &attributes.value, arguments.data(), environment.data());
    if (error != 0) throw ProgramError(Step::start, error);

    end_ = Descriptor(::pidfd_open(id_, 0));
    if (end_ < 0) {
      const int failure = errno;
      if (failure == ESRCH) throw ProgramError(Step::wait, ECHILD);  // ended, and its number may be another's by now
      end_group();
      throw ProgramError(Step::wait, failure);
    }
  }

  Process(const CommandLine& command, const Surroundings& surroundings, const Descriptor& output)
      : Process(command, surroundings, output, output) {}

  pid_t id() const { return id_; }

  /// Readable once the program has ended.
  int end() const { return end_; }

  int exit_code() {
    int status = 0;
    while (::waitpid(id_, &status, 0) < 0) {
      if (errno != EINTR) throw ProgramError(Step::wait, errno);
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  }

  /// Ends the program and all that it started. Before `exit_code`, which lets others take its number.
  void end_group() {
    ::kill(-id_, SIGKILL);
    while (::waitpid(id_, nullptr, 0) < 0 && errno == EINTR) {
    }
  }

private:
  pid_t id_ = 0;
  Descriptor end_;
};

/// Waits until one of the streams has something, or ends. False once the deadline has passed, whatever they have.
bool wait_for_any(std::span<pollfd> streams, Instant deadline) {
  constexpr std::chrono::milliseconds longest_wait = std::chrono::hours(1);  // the system counts in an int
  for (Instant now; (now = SteadyClock::now()) < deadline;) {
    const auto wait = std::min(std::chrono::ceil<std::chrono::milliseconds>(deadline - now), longest_wait);
    const int ready = ::poll(streams.data(), streams.size(), static_cast<int>(wait.count()));
    if (ready > 0) return true;
    if (ready < 0 && errno != EINTR) throw ProgramError(Step::wait, errno);
  }
  return false;
}

/// Programs that were left to themselves. The system keeps the result of each until somebody asks.
class LeftPrograms {
public:
  void add(pid_t id) {
    const std::lock_guard lock(mutex_);
    ids_.push_back(id);
  }
  void collect_results() {
    const std::lock_guard lock(mutex_);
    std::erase_if(ids_, [](pid_t id) { return ::waitpid(id, nullptr, WNOHANG) != 0; });
  }

private:
  std::mutex mutex_;
  std::vector<pid_t> ids_;
};

/// Never destroyed: the application may end meanwhile.
LeftPrograms& left_programs() {
  static LeftPrograms& left = *new LeftPrograms;
  return left;
}

bool has_ended(const Process& process, Instant deadline) {
  pollfd end[] = {{process.end(), POLLIN, 0}};
  return ::poll(end, 1, 0) > 0 || wait_for_any(end, deadline);
}

}  // namespace

ProgramRun run_program(const CommandLine& command, Duration time_limit, std::size_t output_limit,
                       const Surroundings& surroundings) {
  const Instant deadline = SteadyClock::now() + time_limit;
  Collector output(output_limit);
  Collector errors(output_limit);
  Process process(command, surroundings, output.write_end(), errors.write_end());
  output.close_write_end();
  errors.close_write_end();
  try {
    while (true) {
      pollfd streams[] = {{process.end(), POLLIN, 0}, {output.read_end(), POLLIN, 0}, {errors.read_end(), POLLIN, 0}};
      if (!wait_for_any(streams, deadline)) {
        process.end_group();
        return {std::nullopt, output.finish(), errors.finish()};
      }
      if (streams[0].revents != 0) break;
      if (streams[1].revents != 0) output.read_some();
      if (streams[2].revents != 0) errors.read_some();
    }
  } catch (const ProgramError&) {
    process.end_group();
    throw;
  }
  const int exit_code = process.exit_code();
  return {exit_code, output.finish(), errors.finish()};
}

bool launch_program(const CommandLine& command, Duration patience, const Surroundings& surroundings) try {
  return WatchedProgram(command, surroundings).wait(patience).value_or(0) == 0;
} catch (const ProgramError& error) {
  // It did end, but the application ignores how its programs end, or was faster to ask.
  return error.code().value() == ECHILD;
}

class WatchedProgram::Watch {
public:
  Watch(const CommandLine& command, const Surroundings& surroundings)
      : process_(command, surroundings, Descriptor(::open("/dev/null", O_WRONLY | O_CLOEXEC))) {}
  ~Watch() {
    if (!exit_code_) left_programs().add(process_.id());
  }

  int id() const { return process_.id(); }

  std::optional<int> wait(Duration patience) {
    if (!exit_code_ && has_ended(process_, SteadyClock::now() + patience)) exit_code_ = process_.exit_code();
    return exit_code_;
  }

  void ask_to_end() {
    if (!exit_code_) ::kill(process_.id(), SIGTERM);
  }

  void end(Duration patience) {
    if (exit_code_) return;
    ask_to_end();
    if (wait(patience)) return;
    process_.end_group();
    exit_code_ = 128 + SIGKILL;
  }

private:
  Process process_;
  std::optional<int> exit_code_;
};

WatchedProgram::WatchedProgram(const CommandLine& command, const Surroundings& surroundings) {
  left_programs().collect_results();
  watch_ = std::make_unique<Watch>(command, surroundings);
}

WatchedProgram::~WatchedProgram() = default;
WatchedProgram::WatchedProgram(WatchedProgram&&) noexcept = default;
WatchedProgram& WatchedProgram::operator=(WatchedProgram&&) noexcept = default;

int WatchedProgram::id() const {
  return watch_->id();
}
std::optional<int> WatchedProgram::wait(Duration patience) {
  return watch_->wait(patience);
}
void WatchedProgram::ask_to_end() {
  watch_->ask_to_end();
}
void WatchedProgram::end(Duration patience) {
  watch_->end(patience);
}

}  // namespace zelto::platform
