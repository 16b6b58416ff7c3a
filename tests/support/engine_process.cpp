/*
 * Starts an engine in a child process and drives it with lines of text: a request goes down one
 * pipe, and its answer comes back on the other as one line. Pictures take a third way, a memory
 * file that both sides share, so that the answer carries just their size and time. `ask` waits for
 * each answer before it returns, which keeps requests and answers in step. `quit` and
 * `return_from_main` wait for the child themselves and set its number to zero, so that the
 * destructor has nothing left to kill.
 */
#include "support/engine_process.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <sstream>
#include <vector>

#include "base/error.hpp"

namespace zelto::test {
namespace {

constexpr int picture_descriptor = 3;
// 268,435,456 bytes, or 256 MiB. Pages of a memory file take up room only once they are touched.
constexpr std::size_t largest_picture = 1 << 28;

/// Of this process, but for the home and the screen.
std::vector<std::string> environment_at(const std::filesystem::path& home, const std::string& display) {
  std::vector<std::string> environment;
  for (char** entry = environ; *entry != nullptr; ++entry) {
    const std::string_view text = *entry;
    // Left out here instead of being added a second time below, since with two entries of one name
    // it is open which one counts. Without a `display` the child gets no DISPLAY at all.
    const bool is_own = text.starts_with("XDG_") || text.starts_with("HOME=") || text.starts_with("DISPLAY=") ||
                        text.starts_with("LOCALAPPDATA=") || text.starts_with("PATH=");
    if (!is_own) environment.emplace_back(text);
  }
  environment.push_back("HOME=" + home.string());
  environment.push_back("XDG_DATA_HOME=" + (home / "data").string());
  environment.push_back("XDG_CONFIG_HOME=" + (home / "config").string());
  environment.push_back(fmt::format("PATH={}:{}", (home / "programs").string(), std::getenv("PATH")));
  if (!display.empty()) environment.push_back("DISPLAY=" + display);
  return environment;
}

// The pointers lead into `texts`, which has to outlive them and stay unchanged. The null marks the
// end of the list for `posix_spawn`.
std::vector<char*> pointers_to(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

}  // namespace

EngineProcess::EngineProcess(std::filesystem::path home, const std::string& display) {
  int to[2], from[2];
  const int memory = memfd_create("pictures", MFD_CLOEXEC);
  require(memory >= 0 && ftruncate(memory, largest_picture) == 0 && pipe2(to, O_CLOEXEC) == 0 &&
              pipe2(from, O_CLOEXEC) == 0,
          "There is no pipe to be had");
  pictures_ = static_cast<const std::uint8_t*>(mmap(nullptr, largest_picture, PROT_READ, MAP_SHARED, memory, 0));

  std::filesystem::create_directories(home);
  std::vector<std::string> words = {ZELTO_ENGINE_PROCESS, (home / "application").string()};
  std::vector<std::string> environment = environment_at(home, display);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The originals close on exec, but a copy made by dup2 does not, so the child keeps these three.
  posix_spawn_file_actions_adddup2(&actions, to[0], STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, from[1], STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, memory, picture_descriptor);
  const int failure = posix_spawn(&process_, words[0].c_str(), &actions, nullptr, pointers_to(words).data(),
                                  pointers_to(environment).data());
  posix_spawn_file_actions_destroy(&actions);
  // The child has copies of its own. If `from[1]` stayed open here, `read` in `ask` would wait for
  // ever after the child's death instead of seeing the end. The mapping outlives its descriptor.
  for (const int end : {to[0], from[1], memory}) close(end);
  input_ = to[1];
  output_ = from[0];
  require(failure == 0, "The application does not start");
}

EngineProcess::~EngineProcess() {
  // Zero once the child has been waited for. The test matters: `kill` with 0 would hit the whole
  // process group of the test.
  if (process_ != 0) {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }
  for (const int end : {input_, output_}) {
    if (end >= 0) close(end);
  }
  munmap(const_cast<std::uint8_t*>(pictures_), largest_picture);
}

bool EngineProcess::quit() {
  // Gives the child the end of its input. The -1 keeps the destructor from closing a number that
  // may belong to another file by then.
  close(std::exchange(input_, -1));
  int status = 0;
  waitpid(std::exchange(process_, 0), &status, 0);
  return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

void EngineProcess::return_from_main() {
  constexpr std::string_view line = "return\n";
  require(write(input_, line.data(), line.size()) == static_cast<ssize_t>(line.size()), "The application is gone");
  waitpid(std::exchange(process_, 0), nullptr, 0);
}

std::size_t EngineProcess::memory() const {
  std::ifstream file(fmt::format("/proc/{}/statm", process_));
  std::size_t all = 0, resident = 0;
  file >> all >> resident;
  // The second number in `statm` counts resident pages. At 4 KiB each, 2,560 pages give 10,240
  // kilobytes.
  return resident * 4;
}

std::size_t EngineProcess::open_files() const {
  const std::filesystem::directory_iterator files(fmt::format("/proc/{}/fd", process_));
  return static_cast<std::size_t>(std::distance(begin(files), end(files)));
}

std::string EngineProcess::ask(const std::string& line) {
  require(write(input_, (line + "\n").data(), line.size() + 1) == static_cast<ssize_t>(line.size() + 1),
          "The application is gone");
  std::size_t end;
  // An answer can arrive in pieces, so this reads until there is a newline. What came after it
  // stays in `unread_` for the next call.
  while ((end = unread_.find('\n')) == unread_.npos) {
    std::array<char, 4096> bytes;
    const ssize_t size = read(output_, bytes.data(), bytes.size());
    require(size > 0, "The application has ended");
    unread_.append(bytes.data(), static_cast<std::size_t>(size));
  }
  std::string answer = unread_.substr(0, end);
  unread_.erase(0, end + 1);
  // `0 applied` gives `applied`. With any other beginning, the text after the first two characters
  // becomes the message of the error.
  require(answer.starts_with("0 "), answer.substr(2));
  return answer.substr(2);
}

json::Value EngineProcess::call(std::string_view command, const json::Value& arguments) {
  return json::read<json::Value>(ask(fmt::format("call {} {}", command, json::write(arguments).view())));
}

bool EngineProcess::input(std::string_view session, const json::Value& event) {
  return ask(fmt::format("input {} {}", session, json::write(event).view())) == "applied";
}

void EngineProcess::begin_call(std::string_view command, const json::Value& arguments) {
  ask(fmt::format("aside call {} {}", command, json::write(arguments).view()));
}

void EngineProcess::begin_input(std::string_view session, const json::Value& event) {
  ask(fmt::format("aside input {} {}", session, json::write(event).view()));
}

bool EngineProcess::is_busy() {
  return ask("is-busy") == "1";
}

void EngineProcess::finish() {
  ask("finish");
}

std::optional<EngineProcess::Picture> EngineProcess::next_picture(std::string_view session, Duration patience,
                                                                  bool compressed) {
  const Instant end = SteadyClock::now() + patience;
  // Asks at least once, even with no patience at all. A size of 0 means that there is no picture
  // yet, and the clock is looked at only between two questions.
  do {
    std::istringstream words(ask(fmt::format("video {} {}", session, compressed ? 1 : 0)));
    std::size_t size = 0;
    std::int64_t when = 0;
    words >> size >> when;
    if (size != 0) return Picture{BytesView(pictures_, size), Instant(std::chrono::microseconds(when))};
  } while (SteadyClock::now() < end);
  return std::nullopt;
}

}  // namespace zelto::test
