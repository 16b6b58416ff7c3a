/*
 * Measures what it costs to capture a virtual screen of 1920x1080 while a painter thread changes a
 * window on it about sixty times a second. Each registered case pairs a paint function with a
 * target word, which selects the monitors, a cover or drawn marks. The setup runs from the server
 * through its window and seat to the capturer, and one picture is taken before the measurement
 * begins. The loop then counts pictures for two seconds and compares CPU clocks read before and
 * after.
 */
#include <benchmark/benchmark.h>
#include <time.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <thread>

#include "features/drawings/screen_marks.hpp"
#include "media/desktop_capturer.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace {

using namespace zelto;
using platform::Rectangle;

// Serves the clock of the calling thread as well as that of another process. Only the difference
// of two readings is used.
double seconds_on(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

void still(platform::WatcherWindow&, std::uint32_t) {}

void typed_line(platform::WatcherWindow& window, std::uint32_t step) {
  // Paints on every sixth step, about ten times a second. The small cell moves 60 pixels each
  // time: x is 0 at step 0, 60 at step 6 and 1740 at step 174, and step 180 begins again at 0.
  if (step % 6 == 0) window.paint({static_cast<std::int32_t>(step % 180) * 10, 500, 9, 16}, step * 77);
}

void scrolling_window(platform::WatcherWindow& window, std::uint32_t step) {
  window.paint({300, 100, 1200, 800}, step * 77);
}

void full_screen_video(platform::WatcherWindow& window, std::uint32_t step) {
  window.paint({0, 0, 1920, 1080}, step * 77);
}

/// A program that never rests on the other monitor.
void busy_neighbour(platform::WatcherWindow& window, std::uint32_t step) {
  // Eight paints with a pause of 1 ms after each fill at least 8 ms of a step of 16.7 ms. They
  // cover x from 1000 to 1790, which lies wholly on the right monitor, since that begins at 960.
  for (std::uint32_t part = 0; part < 8; ++part) {
    window.paint({1000 + static_cast<std::int32_t>(part) * 100, 100, 90, 800}, step * 77 + part);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

/// A technician draws and points on the screen, sixty times a second.
void draw_on_screen(const std::stop_token& stop, features::ScreenMarks& marks) {
  using wire::drawing::Tool;
  const Uuid technician = Uuid::random();
  Instant next = SteadyClock::now();
  for (std::uint16_t step = 0; !stop.stop_requested(); ++step) {
    // The casts wrap at 65536, so the place keeps sweeping across the range: at step 44 the
    // product 66000 becomes 464.
    const wire::drawing::Point place{static_cast<std::uint16_t>(step * 1500), static_cast<std::uint16_t>(step * 400)};
    // Forty steps share one stroke number and one tool: 0 to 39 use the pen, 40 to 79 the
    // highlighter.
    const Tool tool = step / 40 % 2 == 0 ? Tool::pen : Tool::highlighter;
    marks.draw(technician, wire::drawing::Stroke{static_cast<std::uint16_t>(step / 40), tool, 0, 2, {place}, false});
    marks.point(technician, "", place);
    // Moving a fixed deadline forward, instead of sleeping for a fixed time, keeps the time spent
    // on drawing from slowing the rate.
    std::this_thread::sleep_until(next += std::chrono::microseconds(16667));
  }
}

/// Captures a screen of 1920x1080 for two seconds while something is painted 60 times a second. Tells what the
/// capturing thread and the X server need of a core each, and what the thread needs for one picture.
void capture(benchmark::State& state, void (*paint)(platform::WatcherWindow&, std::uint32_t), std::string_view target) {
  platform::VirtualServer server({1920, 1080});
  if (target == "left") server.set_monitors({{"left", {0, 0, 960, 1080}}, {"right", {960, 0, 960, 1080}}});
  platform::WatcherWindow window(server.display());
  window.paint({0, 0, 10, 10}, 0xffffff);
  const auto seat = platform::x11_seat(server.display());
  std::unique_ptr<platform::Protection> cover;
  if (target == "covered") cover = seat->protections().cover_screens("Beneath this lies the desktop").value();
  features::ScreenMarks marks(seat);
  // Declared after the marks, so that the thread is stopped and joined before the marks it refers
  // to are destroyed.
  std::jthread technician;
  if (target == "drawn on") technician = std::jthread(draw_on_screen, std::ref(marks));
  const auto displays = media::list_displays(seat->displays()).value();
  const media::DisplayInfo display = target == "all" ? *media::all_displays_bounds(displays) : displays.front();
  auto capturer = media::open_desktop_capturer(seat, display).value();
  // Leaves the cost of the first picture out of the measurement.
  capturer.capture_desktop_frame(std::chrono::milliseconds(100));
  const std::jthread painter([&](const std::stop_token& stop) {
    Instant next = SteadyClock::now();
    for (std::uint32_t step = 0; !stop.stop_requested(); ++step) {
      paint(window, step);
      std::this_thread::sleep_until(next += std::chrono::microseconds(16667));
    }
  });
  clockid_t server_clock{};
  // The server is a process of its own, so the clock of this thread would not show its work.
  clock_getcpuclockid(server.process(), &server_clock);

  for (auto _ : state) {
    const double thread_start = seconds_on(CLOCK_THREAD_CPUTIME_ID);
    const double server_start = seconds_on(server_clock);
    const Instant start = SteadyClock::now();
    int pictures = 0;
    media::SharedFrame latest;  // held as long as a frame slot would
    while (SteadyClock::now() < start + std::chrono::seconds(2)) {
      auto frame = capturer.capture_desktop_frame(std::chrono::milliseconds(100)).value();
      // An empty result is not a picture, but the time spent on it still counts towards the
      // thread, and so towards ms/picture.
      if (!frame) continue;
      ++pictures;
      // The previous picture is let go only after the next one has been captured, so the capturer
      // works while one is still held.
      latest = std::make_shared<const media::BgraFrame>(std::move(*frame));
    }
    const double thread_time = seconds_on(CLOCK_THREAD_CPUTIME_ID) - thread_start;
    const double elapsed = std::chrono::duration<double>(SteadyClock::now() - start).count();
    state.counters["pictures/s"] = pictures / elapsed;
    state.counters["core%"] = 100 * thread_time / elapsed;
    state.counters["server%"] = 100 * (seconds_on(server_clock) - server_start) / elapsed;
    // A still screen may bring no picture at all, and then there is nothing to divide by.
    if (pictures > 0) state.counters["ms/picture"] = 1000 * thread_time / pictures;
  }
}

// One iteration is enough, as it lasts two seconds by itself. The word "one" matches no special
// case in capture(), so it leaves the plain setup.
BENCHMARK_CAPTURE(capture, still, still, "one")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, still_all_displays, still, "all")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, still_beside_busy, busy_neighbour, "left")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, still_beneath_cover, still, "covered")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, typed_beneath_cover, typed_line, "covered")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, video_beneath_cover, full_screen_video, "covered")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, scrolling_beneath_drawings, scrolling_window, "drawn on")
    ->Iterations(1)
    ->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, typed_line, typed_line, "one")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, scrolling_window, scrolling_window, "one")->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(capture, full_screen_video, full_screen_video, "one")->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
