/*
 * Keeps two signed-in computers running against local services and disturbs them with randomly
 * drawn troubles. Each round waits, begins a trouble, ends it after a random time, and polls until
 * both computers are online again, noting how long that took. The size of one computer is taken
 * after each round. The run fails if a computer was late in any round, or if memory or open files
 * grew. One generator, seeded once, makes all the draws, so adding or moving a draw changes what a
 * seed brings.
 */
#include <fmt/format.h>
#include <signal.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <random>
#include <thread>
#include <vector>

#include "base/error.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"
#include "support/signed_in_computer.hpp"

// Lets two computers live through whatever a day brings, and looks whether they are online again in time:
//
//     soak HOURS SEED
//
// `./test --soak` runs it in a faked time that passes twenty times as fast. The work itself is no faster, so each limit
// has a second of true time on top.
namespace zelto::test {
namespace {

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

// At twenty times the speed, these 20 s are one second of true time.
constexpr Duration for_work = 20s;

/// A computer whose person has signed in once and for all.
class Computer {
public:
  Computer(const std::filesystem::path& home, std::string_view name) : home_(home) {
    auto first = std::make_unique<SignedInComputer>(home, name, "pia@example.com", "", 5min);
    // The number is read before the move, because afterwards the computer is held as a plain
    // EngineProcess, which is also what crash() puts in its place.
    number_ = first->number();
    process_ = std::move(first);
  }

  std::uint64_t number() const { return number_; }
  pid_t process() const { return process_->id(); }

  /// Whether it says so itself, and hears the service's answer.
  bool is_online() {
    // The phase alone could be stale, so a new support code is asked for, and it has to differ
    // from the one noted here before asking. It has 20 looks of 100 ms, two seconds in all, to
    // arrive.
    const json::Value before = process_->call("remote_status");
    if (before["phase"].text() != "ready") return false;
    try {
      process_->call("remote_support_code", json::object({{"required", true}}));
    } catch (const EngineError&) {
      return false;
    }
    for (int look = 0; look < 20; ++look) {
      std::this_thread::sleep_for(100ms);
      if (process_->call("remote_status")["support_code"] != before["support_code"]) return true;
    }
    return false;
  }

  std::string message() { return std::string(*process_->call("remote_status")["message"].text()); }

  /// The application crashes, and its person starts it again.
  void crash() {
    process_ = std::make_unique<EngineProcess>(home_);
    while (process_->call("account_status")["phase"].text() != "authenticated") std::this_thread::sleep_for(100ms);
    process_->call("remote_register");
  }

  double memory() const { return static_cast<double>(process_->memory()); }  // in kilobytes
  std::size_t open_files() const { return process_->open_files(); }

private:
  std::filesystem::path home_;
  std::uint64_t number_ = 0;
  std::unique_ptr<EngineProcess> process_;
};

/// What can go wrong, for how long at most, and how soon afterwards the computers have to be online again.
struct Trouble {
  const char* name;
  Duration longest;
  // Counted from the end of the trouble. for_work comes on top, so a limit of 5 s allows 25 s.
  Duration limit;
  std::function<void()> begin;
  std::function<void()> end = [] {};

  std::vector<double> took = {};
};

class Soak {
public:
  Soak(Duration time, std::uint64_t seed) : time_(time), random_(seed) {}

  /// False when something took too long, or grew.
  bool run() {
    const Instant end = SteadyClock::now() + time_;
    Instant next_hour = SteadyClock::now() + 1h;
    while (SteadyClock::now() < end) {
      std::this_thread::sleep_for(up_to(5min));
      Trouble& trouble = troubles_[random_() % troubles_.size()];
      trouble.begin();
      std::this_thread::sleep_for(up_to(trouble.longest));
      trouble.end();
      wait_until_online(trouble);
      // Only the steady computer is measured: the mortal one gets a new process with each crash,
      // which would hide growth.
      sizes_.push_back({steady_.memory(), static_cast<double>(steady_.open_files())});
      control("connection_messages");
      control("requests");
      if (SteadyClock::now() >= next_hour) {
        std::printf("%2d h: %.0f MB, %.0f open files\n", ++hours_, sizes_.back().memory / 1000, sizes_.back().files);
        std::fflush(stdout);
        next_hour += 1h;
      }
    }
    report();
    // After a late round is_sound_ is false and is_flat() is not called, so the growth is printed
    // just for runs that were in time.
    return is_sound_ && is_flat();
  }

private:
  struct Size {
    double memory;
    double files;
  };

  Duration up_to(Duration longest) {
    // The remainder stays below longest: 5min gives anything from zero to just under five minutes.
    // Zero is answered apart, since a remainder by zero is undefined, and it takes no number from
    // random_.
    return longest == 0s
               ? 0s
               : Duration(static_cast<Duration::rep>(random_() % static_cast<std::uint64_t>(longest.count())));
  }

  /// The services may be slow to answer when the machine is busy.
  json::Value control(std::string_view name, const json::Value& arguments = json::object({})) {
    for (int attempt = 0;; ++attempt) {
      try {
        return services_.control(name, arguments);
      } catch (const std::exception&) {
        if (attempt == 20) throw;
      }
    }
  }

  /// To the connections of both computers.
  void to_lines(std::string_view name, json::Value arguments) {
    for (const Computer* computer : {&steady_, &mortal_}) {
      // Replaced in the same object on the second turn, so each command carries the number of its
      // own computer.
      arguments.object()->insert_or_assign(SecretText("host"), json::to_value(computer->number()));
      control(name, arguments);
    }
  }
  void cut() { to_lines("cut", json::object({})); }

  Trouble outage(const char* name, const char* under) {
    return {name, 10min, 65s,
            [=, this] {
              // The fault comes before the cut, so that the computers already meet it on their way
              // back. The high count is there to outlast the outage, which mend ends.
              control("fault",
                      json::object({{"under", under}, {"status", 503}, {"unheard", true}, {"times", 1'000'000}}));
              cut();
            },
            [this] { control("mend"); }};
  }

  void wait_until_online(Trouble& trouble) {
    const Instant begin = SteadyClock::now();
    for (Computer* computer : {&steady_, &mortal_}) {
      while (!computer->is_online()) {
        std::this_thread::sleep_for(100ms);
        // Both computers share one start time, and lateness is reported once per trouble. The loop
        // goes on after that, since the next trouble has to find both online.
        if (SteadyClock::now() - begin < trouble.limit + for_work || is_late_) continue;
        is_late_ = true;
        is_sound_ = false;
        std::printf("late after \"%s\": %s\n", trouble.name, computer->message().c_str());
        std::fflush(stdout);
      }
    }
    is_late_ = false;
    trouble.took.push_back(Seconds(SteadyClock::now() - begin).count());
  }

  void report() {
    std::printf("\n%-28s %6s %10s %10s %8s\n", "seconds until online again", "times", "median", "worst", "limit");
    for (Trouble& trouble : troubles_) {
      // Sorted for the median and the worst. Of four values, the third is taken as the median.
      std::ranges::sort(trouble.took);
      if (trouble.took.empty()) continue;
      std::printf("%-28s %6zu %10.1f %10.1f %8.0f\n", trouble.name, trouble.took.size(),
                  trouble.took[trouble.took.size() / 2], trouble.took.back(),
                  Seconds(trouble.limit + for_work).count());
    }
  }

  /// Compares the last quarter of the time with the second one, when everything has been used once.
  bool is_flat() {
    const auto middle = [&](std::size_t first, auto member) {
      std::vector<double> values;
      for (std::size_t i = first; i < first + sizes_.size() / 4; ++i) values.push_back(sizes_[i].*member);
      // A median, so that a single peak in a quarter doesn't decide.
      std::ranges::nth_element(values, values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2));
      return values[values.size() / 2];
    };
    // Eight rounds make quarters of two: rounds 2 and 3, counted from 0, are compared with 6 and
    // 7. With fewer rounds nothing is judged.
    if (sizes_.size() < 8) return true;
    const std::size_t early = sizes_.size() / 4, late = sizes_.size() - sizes_.size() / 4;
    const double memory = middle(late, &Size::memory) - middle(early, &Size::memory);
    const double files = middle(late, &Size::files) - middle(early, &Size::files);
    std::printf("growth: %.1f MB, %.0f open files\n", memory / 1000, files);
    // Memory is in kilobytes, so it may grow by less than 3 MB. Shrinking gives negative numbers
    // and passes.
    return memory < 3000 && files < 5;
  }

  const Duration time_;
  std::mt19937_64 random_;
  // Declared before the computers, which sign in while they are built, and so destroyed after
  // them.
  LocalServices services_;
  OwnHome home_;
  Computer steady_{home_.folder() / "steady", "Workshop"};
  Computer mortal_{home_.folder() / "mortal", "Laptop"};
  std::vector<Size> sizes_;
  int hours_ = 0;
  bool is_late_ = false;
  bool is_sound_ = true;

  // The functions hold on to this, so a Soak must stay where it was built.
  std::vector<Trouble> troubles_ = {
      {"the line is cut", 0s, 5s, [this] { cut(); }},
      {"the service restarts", 0s, 5s, [this] { to_lines("hang_up", json::object({{"code", 1012}})); }},
      {"the registration is closed", 0s, 5s, [this] { to_lines("hang_up", json::object({{"code", 1008}})); }},
      {"the service falls silent", 0s, 55s, [this] { to_lines("fall_silent", json::object({})); }},
      {"the service refuses", 0s, 65s,
       [this] {
         // With a Duration in nanoseconds, up_to(5ns) gives 0 to 4, so the fault is set for one to
         // five times.
         control("connection_fault", json::object({{"status", 503}, {"times", up_to(5ns).count() + 1}}));
         cut();
       }},
      {"the service says nonsense", 0s, 65s,
       [this] {
         const char* type = random_() % 2 == 0 ? "device_challenge" : "ready";
         control("connection_fault",
                 json::object({{"type", type}, {"members", json::object({{"type", "resumed"}})}, {"times", 2}}));
         cut();
       }},
      {"nobody listens", 10min, 65s,
       [this] {
         control("connection_open", json::object({{"open", false}}));
         cut();
       },
       [this] { control("connection_open", json::object({{"open", true}})); }},
      outage("no identity service", "/auth/v1/"),
      outage("no data service", "/rest/v1/"),
      outage("no identity authority", "/v1/"),
      {"the computer sleeps", 20min, 5s, [this] { kill(mortal_.process(), SIGSTOP); },
       [this] { kill(mortal_.process(), SIGCONT); }},
      {"the application crashes", 0s, 5s, [this] { mortal_.crash(); }},
  };
};

}  // namespace
}  // namespace zelto::test

int main(int count, char** words) {
  const double hours = count > 1 ? std::atof(words[1]) : 8;
  // Without a seed of its own a run draws one. It is printed first, so that the same draws can be
  // asked for again.
  const std::uint64_t seed = count > 2 ? std::strtoull(words[2], nullptr, 10) : std::random_device()();
  std::printf("%.1f hours, seed %llu\n", hours, static_cast<unsigned long long>(seed));
  std::fflush(stdout);
  const auto time = std::chrono::duration_cast<zelto::Duration>(std::chrono::duration<double, std::ratio<3600>>(hours));
  return zelto::test::Soak(time, seed).run() ? 0 : 1;
}
