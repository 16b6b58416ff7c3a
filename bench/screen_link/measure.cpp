/*
 * Measures how a shared screen fares between two processes of this computer, and prints a table
 * row for each kind of connection. Each measurement goes through `run_in_own_process`, builds a
 * `Link`, waits for its first picture and then watches it under several motions in turn. `watch`
 * sorts the delays, which the percentiles rely on. A last row shows the goals beside the measured
 * figures.
 */
#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdlib>
#include <thread>
#include <vector>

#include "base/error.hpp"
#include "rtc/turn_server_process_test.hpp"
#include "screen_link/link.hpp"
#include "screen_link/own_process.hpp"
#include "screen_link/programs.hpp"
#include "support/own_home.hpp"
#include "support/own_network.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;
using Seconds = std::chrono::duration<double>;

struct Figures {
  std::vector<double> delays;  // milliseconds, sorted
  double pictures = 0;         // a second
  double cpu = 0;              // seconds a second

  // Picks an existing value, rounding the index down: of 720 delays, a share of 0.95 gives index
  // 0.95 * 719 = 683. Without delays it is 0.
  double delay(double share) const {
    return delays.empty() ? 0 : delays[static_cast<std::size_t>(share * static_cast<double>(delays.size() - 1))];
  }
};

Figures watch(Link& link, MovingScreen::Motion motion, Duration duration) {
  link.screen().move(motion);
  const Instant start = SteadyClock::now();
  const Duration cpu = link.cpu_time();
  Figures figures;
  while (const auto picture = link.next_picture(start + duration)) {
    ++figures.pictures;
    // A picture of unknown delay counts towards the rate but not towards the delays.
    if (picture->delay) figures.delays.push_back(Milliseconds(*picture->delay).count());
  }
  // The time that really passed divides both pictures and processor time, since the loop need not
  // end exactly on the second.
  const Seconds time = SteadyClock::now() - start;
  figures.pictures /= time.count();
  figures.cpu = Seconds(link.cpu_time() - cpu) / time;
  std::ranges::sort(figures.delays);
  return figures;
}

constexpr const char* head =
    "            first       text scrolls in 1280 x 720                still screen\n"
    "            picture     delay     95%       pictures   CPU each   delay     95%       CPU\n";

// Figures, units and the columns of `head` match by position alone, so a change to one needs the
// same change in the others.
void print_row(const char* name, const std::array<double, 8>& figures) {
  constexpr std::array units = {"ms", "ms", "ms", "/s", "ms", "ms", "ms", "%"};
  fmt::print("{:<8}", name);
  for (std::size_t i = 0; i < figures.size(); ++i) fmt::print("{:>7.1f} {:<3}", figures[i], units[i]);
  fmt::print("\n");
  std::fflush(stdout);
}

void measure(const char* name, const std::string& relay, Carrier carrier = Carrier::video) {
  const test::OwnHome home;
  Link link({carrier, relay});
  require(link.next_picture(SteadyClock::now() + 20s), "No picture came");
  watch(link, MovingScreen::Motion::none, 1s);  // until it is sharp
  const Figures text = watch(link, MovingScreen::Motion::text, 12s);
  const Figures rare = watch(link, MovingScreen::Motion::time, 6s);
  // This result is dropped: pictures still on their way from the moving clock must not count as
  // work for a still screen.
  watch(link, MovingScreen::Motion::none, 1s);
  const Figures still = watch(link, MovingScreen::Motion::none, 4s);
  // Processor time a second over pictures a second gives the cost of one picture: 1.2 s a second
  // at 60 pictures a second are 20 ms. The still screen's figure is a percentage of one processor
  // core instead.
  print_row(name, {Milliseconds(link.time_to_first_picture()).count(), text.delay(0.5), text.delay(0.95), text.pictures,
                   1000 * text.cpu / text.pictures, rare.delay(0.5), rare.delay(0.95), 100 * still.cpu});
}

void measure_direct() {
  measure("direct", "");
}

void measure_session() {
  measure("session", "", Carrier::session);
}

void measure_prepared_session() {
  measure("prepared", "", Carrier::prepared_session);
}

void measure_relay() {
  // The relay must outlive the measurement, so it is held here until `measure` returns.
  const rtc::TurnServerProcess relay;
  std::this_thread::sleep_for(500ms);  // until it listens
  measure("relay", relay.url());
}

void measure_loss() {
  // The queueing rule below changes the loopback device, so this comes before it, to keep the
  // change to a network of this process.
  test::enter_own_network();
  // Joined packets would be lost together, as no real line loses them.
  constexpr const char* lose_packets =
      "ip link set lo gso_max_segs 1 && nft 'add table inet loss; "
      "add chain inet loss input { type filter hook input priority 0; }; "
      "add rule inet loss input meta l4proto udp numgen random mod 50 == 0 drop'";
  // One in 50 incoming UDP packets, picked at random, is dropped, which makes the 2%. Both
  // directions pass the input hook of `lo`, so both lose packets.
  require(std::system(lose_packets) == 0, "The network does not lose packets for us: that takes root and nftables");
  measure("2% loss", "");
}

}  // namespace

bool measure_links() {
  fmt::print("A screen of 1920 x 1080, shared between two processes. CPU is that of both.\n\n{}", head);
  bool is_complete = true;
  for (const auto run : {measure_direct, measure_session, measure_prepared_session, measure_relay, measure_loss}) {
    // The call stands before `&&`, so a failed measurement spoils the result without keeping the
    // later ones from running.
    is_complete = run_in_own_process(run) && is_complete;
  }
  print_row("goal", {300, 30, 45, 60, 22, 30, 45, 2});
  return is_complete;
}

}  // namespace zelto::screen_link
