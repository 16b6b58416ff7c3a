#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "base/error.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"
#include "support/signed_in_computer.hpp"

// Lets one person watch the other's screen for as long as a session may last, while its connections take turns:
//
//     long_session HOURS
//
// `./test --session` runs it in a faked time that passes ten times as fast. Encoding and the network are no faster, so
// the limits are those of a slow computer.
namespace zelto::test {
namespace {

using namespace std::chrono_literals;
using Hours = std::chrono::duration<double, std::ratio<3600>>;
using Seconds = std::chrono::duration<double>;

constexpr Duration longest_session = 8h;

/// How many connections the computer has had until now.
int connections_of(const std::filesystem::path& home) {
  int count = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(home)) {
    if (entry.path().filename() != "zelto-remote.log") continue;
    std::ifstream log(entry.path());
    for (std::string line; std::getline(log, line);) count += line.find("role=viewer") != line.npos ? 1 : 0;
  }
  return count;
}

/// What a computer wrote last, to see why a session went.
void show_end_of_log(const std::filesystem::path& home) {
  constexpr std::size_t most_lines = 25;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(home)) {
    if (entry.path().filename() != "zelto-remote.log") continue;
    std::vector<std::string> lines;
    std::ifstream log(entry.path());
    for (std::string line; std::getline(log, line);) lines.push_back(line);
    fmt::print("{}:\n", home.filename().string());
    for (std::size_t i = lines.size() - std::min(lines.size(), most_lines); i < lines.size(); ++i) {
      fmt::print("  {}\n", lines[i]);
    }
  }
}

class LongSession {
public:
  /// True when nothing was lost and nothing grew.
  bool run(Duration time) {
    const std::string session = agree_to_session(viewer_, host_).id;
    const Instant start = SteadyClock::now();
    Instant last = start, next_hour = start + 1h;
    Duration longest_gap{};
    while (last - start < time) {
      const auto picture = viewer_.next_picture(session, 60s);
      if (!picture) break;
      longest_gap = std::max<Duration>(longest_gap, picture->when - last);
      last = picture->when;
      if (last < next_hour) continue;
      tell(last - start, std::exchange(longest_gap, {}));
      next_hour += 1h;
    }
    const Duration lasted = last - start;
    const int connections = connections_of(home_.folder() / "viewer");
    fmt::print("{:.2f} hours, {} connections: {}\n", Hours(lasted).count(), connections,
               *viewer_.status()["message"].text());
    const bool is_whole = lasted > std::min(time, longest_session) - 2min;
    const bool was_renewed = connections >= static_cast<int>(lasted / 15min);
    if (!is_whole) {
      fmt::print("The session was lost\n");
      for (const char* computer : {"host", "viewer"}) show_end_of_log(home_.folder() / computer);
    }
    if (!was_renewed) fmt::print("A connection outlived its time\n");
    if (has_grown_) fmt::print("An application grows\n");
    return is_whole && was_renewed && !has_grown_;
  }

private:
  void tell(Duration time, Duration longest_gap) {
    fmt::print("{:2.0f} h: longest time without a picture {:.1f} s", Hours(time).count(), Seconds(longest_gap).count());
    for (std::size_t i = 0; i < 2; ++i) {
      const EngineProcess& computer = i == 0 ? host_ : viewer_;
      const std::size_t memory = computer.memory(), files = computer.open_files();
      fmt::print("; {} {} MB, {} files", i == 0 ? "host" : "viewer", memory / 1024, files);
      // The first hours fill what is kept for reuse.
      if (time < 2h + 30min) first_[i] = {std::max(first_[i].first, memory), std::max(first_[i].second, files)};
      has_grown_ = has_grown_ || memory > first_[i].first * 3 / 2 + 20'000 || files > first_[i].second + 20;
    }
    fmt::print("\n");
    std::fflush(stdout);
  }

  const OwnHome home_;
  LocalServices services_;
  platform::VirtualServer screen_;
  platform::WatcherWindow window_{screen_.display()};
  SignedInComputer host_{home_.folder() / "host", "Workshop", "pia@example.com", screen_.display(), 5min};
  SignedInComputer viewer_{home_.folder() / "viewer", "Laptop", "pia@example.com", "", 5min};
  std::pair<std::size_t, std::size_t> first_[2] = {};
  bool has_grown_ = false;
  std::jthread painter_{[this](const std::stop_token& stop) {
    for (std::uint32_t color = 0; !stop.stop_requested(); color += 0x050301) {
      window_.paint({0, 0, 1280, 800}, color & 0xffffff);
      std::this_thread::sleep_for(1s);
    }
  }};
};

}  // namespace
}  // namespace zelto::test

int main(int count, char** words) {
  const double hours = count > 1 ? std::atof(words[1]) : 9;  // it ends by itself before
  const auto time = std::chrono::duration_cast<zelto::Duration>(zelto::test::Hours(hours));
  return zelto::test::LongSession().run(time) ? 0 : 1;
}
