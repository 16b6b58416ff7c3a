// Shares a screen between two processes of this computer:
//
//     screen_link                measures how fast that is on this computer and on emulated lines, and prints tables
//     screen_link lines [NUMBER] measures the emulated lines only, or one of them
//     screen_link hands          measures how soon keys arrive, and how the picture fares while somebody types
//     screen_link show FOLDER    brings two whole applications together, and leaves what one of them sees in a folder
//     screen_link renew FOLDER   the same, with a change of the connection in between
//     screen_link record FOLDER  records a session that has a hard time, and one whose viewer is killed
//     screen_link open VIEWER    lets a person look and type there with build/release/viewer

#include <fmt/format.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <string_view>
#include <vector>

#include "async/runtime.hpp"
#include "base/error.hpp"
#include "screen_link/programs.hpp"
#include "screen_link/roles.hpp"

namespace zelto::screen_link {
namespace {

/// Runs one of the two processes to its end.
int play(async::Awaitable<> role) {
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  // Decoders say on the error stream that this computer has no graphics card for them.
  std::FILE* const errors = fdopen(dup(STDERR_FILENO), "w");
  if (errors == nullptr || std::freopen("/dev/null", "w", stderr) == nullptr) return 1;
  const async::Runtime session({"zelto-remote-peer"});
  try {
    session.spawn(std::move(role)).wait().value();
    return 0;
  } catch (const std::exception& error) {
    fmt::print(errors, "{}\n", error.what());
    std::fflush(errors);
    return 1;
  }
}

int run(const std::vector<std::string>& words) {
  const std::string command = words.empty() ? "" : words[0];
  if (command == "share" && words.size() == 3) return play(share_screen(words[1], words[2]));
  if (command == "view" && words.size() == 3) return play(view_screen(words[1], words[2]));
  if (command == "share-session" && words.size() == 3) return play(share_in_session(words[1], words[2]));
  if (command == "view-session" && words.size() == 4) {
    return play(view_in_session(words[1], words[2], words[3] == "prepared"));
  }
  try {
    if (words.empty()) return measure_links() && measure_lines() ? 0 : 1;
    if (command == "lines" && words.size() <= 2) return measure_lines(words.size() == 2 ? words[1] : "") ? 0 : 1;
    if (command == "hands" && words.size() == 1) {
      measure_hands();
    } else if ((command == "show" || command == "renew") && words.size() == 2) {
      demonstrate(words[1], command == "renew");
    } else if (command == "record" && words.size() == 2) {
      record(words[1]);
    } else if (command == "open" && words.size() == 2) {
      open_viewer(words[1]);
    } else {
      throw EngineError(
          "Usage: screen_link [lines [NUMBER] | hands | show FOLDER | renew FOLDER | record FOLDER | open VIEWER]");
    }
    return 0;
  } catch (const std::exception& error) {
    fmt::print(stderr, "{}\n", error.what());
    return 1;
  }
}

}  // namespace
}  // namespace zelto::screen_link

int main(int count, char** values) {
  return zelto::screen_link::run({values + 1, values + count});
}
