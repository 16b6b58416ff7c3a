/*
 * Measures a shared screen over emulated lines, as bare video and as a whole session, and prints
 * each result below its goal. `measure` watches scrolling text and, in a case with a fall, a
 * slower stretch and the recovery; `measure_cut` times the return after a line was closed.
 * Likeness is worked out after the watching, from samples that the viewer left and the screen's
 * own past.
 */
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <vector>

#include "base/error.hpp"
#include "screen_link/emulated_line.hpp"
#include "screen_link/likeness.hpp"
#include "screen_link/link.hpp"
#include "screen_link/own_process.hpp"
#include "screen_link/programs.hpp"
#include "support/own_home.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;
using Seconds = std::chrono::duration<double>;

constexpr double megabit = 1e6;

// One row of the table. A case is chosen by its position in `cases`, counted from 1, so moving one
// changes its number.
struct LineCase {
  const char* name;
  LineSettings line;
  double rate_in_between = 0;  // bits a second; then only that time counts
  const char* goal;
};

const LineCase cases[] = {
    {"20 Mbit/s, 40 ms", {.bits_per_second = 20 * megabit, .way = 20ms}, 0, "33 / 48 ms, 57/s, 0.1 s"},
    {"5 Mbit/s, 40 ms, jitter, 0.5% loss",
     {.bits_per_second = 5 * megabit, .way = 20ms, .jitter = 20ms, .loss = 0.005},
     0,
     "75 / 200 ms, 45/s, 0.3 s"},
    {"1 Mbit/s, 80 ms", {.bits_per_second = megabit, .way = 40ms}, 0, "150 / 450 ms, 25/s, 0.5 s"},
    {"20 Mbit/s, for 10 s only 1",
     {.bits_per_second = 20 * megabit, .way = 20ms},
     megabit,
     "150 / 500 ms, 25/s, 0.5 s"},
};

/// How moving text arrives.
struct Figures {
  std::vector<double> delays;  // milliseconds, sorted
  double pictures = 0;         // a second
  double freeze = 0;           // the longest, in seconds

  double delay(double share) const {
    return delays.empty() ? 0 : delays[static_cast<std::size_t>(share * static_cast<double>(delays.size() - 1))];
  }
};

// Keeps the time of the last picture from one `go_on` to the next. A freeze that begins in one
// stretch and ends in the next is therefore counted in full in the later one.
class Watch {
public:
  explicit Watch(Link& link) : link_(link), last_(SteadyClock::now()) {}

  Figures go_on(Duration duration) {
    const Instant start = SteadyClock::now();
    Figures figures;
    const auto note_gap = [&](Instant now) { figures.freeze = std::max(figures.freeze, Seconds(now - last_).count()); };
    while (const auto picture = link_.next_picture(start + duration)) {
      note_gap(picture->when);
      last_ = picture->when;
      ++figures.pictures;
      if (picture->delay) figures.delays.push_back(Milliseconds(*picture->delay).count());
    }
    // The silence up to the end counts as well, or a picture that stopped for good would show no
    // freeze. If the last one came 3 s before the end, `freeze` is at least 3.
    note_gap(SteadyClock::now());
    figures.pictures /= Seconds(duration).count();
    std::ranges::sort(figures.delays);
    return figures;
  }

private:
  Link& link_;
  Instant last_;
};

/// How well the last sample before `when` shows the screen.
double likeness_before(Link& link, Instant when) {
  // Samples are taken in the order the viewer reported them, so the last match wins. It is
  // compared with the screen as it was when its content was drawn, so delay alone does not lower
  // the likeness. Without a sample the result is 0.
  std::optional<Sample> last;
  for (const Sample& sample : link.samples()) {
    if (sample.when <= when) last = sample;
  }
  return last ? likeness(*last, *link.screen().look_back(last->drawn_at)) : 0;
}

void measure(const LineCase& each, Carrier carrier) {
  // Declared first and so destroyed last: the sample files in this folder are read until the row
  // is printed.
  const test::OwnHome home;
  // The line comes before the link, as its constructor moves this process to the near network, in
  // which the host then starts.
  EmulatedLine line(each.line);
  Link link({.carrier = carrier, .samples = home.folder(), .line = &line});
  require(link.next_picture(SteadyClock::now() + 60s), "No picture came");
  link.screen().move(MovingScreen::Motion::text);
  Watch watch(link);
  Figures text = watch.go_on(15s);
  const Instant settled = SteadyClock::now();
  // Without a fall this stays equal to `settled`, so the second likeness repeats the first.
  Instant recovered = settled;
  if (each.rate_in_between > 0) {
    line.set_rate(each.rate_in_between);
    // Replaces the figures of the first 15 s, so the row tells of the slow stretch only. The first
    // likeness still belongs to the time before the fall, as `settled` was taken earlier.
    text = watch.go_on(10s);
    line.set_rate(each.line.bits_per_second);
    // Watched for the recovery but not counted. Reading on also collects the samples that the
    // second likeness needs.
    watch.go_on(5s);
    recovered = SteadyClock::now();
  }
  link.screen().move(MovingScreen::Motion::none);
  watch.go_on(2s);
  // Two seconds after the text stopped, so the last likeness shows how sharp a resting picture has
  // become.
  const Instant end = SteadyClock::now();
  fmt::print("  {:<34}{:>5.2f} s {:>7.0f} ms {:>7.0f} ms {:>6.1f} /s {:>5.1f} s {:>7.1f} dB{:>7.1f} dB{:>7.1f} dB\n",
             carrier == Carrier::video ? "video" : "session", Seconds(link.time_to_first_picture()).count(),
             text.delay(0.5), text.delay(0.95), text.pictures, text.freeze, likeness_before(link, settled),
             likeness_before(link, recovered), likeness_before(link, end));
}

/// How soon the screen is seen again as it is now, when nothing at all has passed for some seconds.
void measure_cut(Carrier carrier) {
  constexpr Duration cut = 4s, fresh = 500ms;
  const test::OwnHome home;
  EmulatedLine line({.bits_per_second = 20 * megabit, .way = 20ms});
  Link link({.carrier = carrier, .line = &line});
  require(link.next_picture(SteadyClock::now() + 60s), "No picture came");
  link.screen().move(MovingScreen::Motion::text);
  Watch watch(link);
  watch.go_on(5s);
  line.set_open(false);
  watch.go_on(cut);
  line.set_open(true);
  const Instant start = SteadyClock::now();
  std::optional<SeenPicture> picture;
  // Pictures from before or during the cut may still arrive first. One that is 4,100 ms old is
  // passed over, as is one of unknown age; one that is 60 ms old ends the wait. The deadline stays
  // 30 s after the opening, however many are passed over.
  do {
    picture = require(link.next_picture(start + 30s), "No picture came after the cut");
  } while (!picture->delay || *picture->delay > fresh);
  fmt::print("  {:<34}{:>5.2f} s\n", carrier == Carrier::video ? "video" : "session",
             Seconds(picture->when - start).count());
}

}  // namespace

bool measure_lines(const std::string& number) {
  fmt::print(
      "\nText scrolls on a screen of 1920 x 1080. Likeness of moving text, 5 s after a fall, 2 s after text stops.\n\n"
      "{:<36}{:>7} {:>10} {:>10} {:>9} {:>7} {:>10}{:>10}{:>10}\n",
      "line", "first", "delay", "95%", "pictures", "freeze", "moving", "later", "still");
  bool is_complete = true;
  int count = 0;
  for (const LineCase& each : cases) {
    // The count goes up only when a number was given. With "2" the first, third and fourth case
    // are skipped.
    if (!number.empty() && std::to_string(++count) != number) continue;
    fmt::print("{:<36}{:>7} {}\n", each.name, "goal", each.goal);
    for (const Carrier carrier : {Carrier::video, Carrier::session}) {
      is_complete = run_in_own_process([&] { measure(each, carrier); }) && is_complete;
    }
  }
  // The cut comes after the four cases as number 5. It runs for "5" and when no number was given;
  // "2" returns here.
  if (!number.empty() && number != std::to_string(std::size(cases) + 1)) return is_complete;
  fmt::print("{:<36}{:>7} {}\n", "20 Mbit/s, cut for 4 s", "goal", "a fresh picture after 3 s");
  for (const Carrier carrier : {Carrier::video, Carrier::session}) {
    is_complete = run_in_own_process([&] { measure_cut(carrier); }) && is_complete;
  }
  return is_complete;
}

}  // namespace zelto::screen_link
