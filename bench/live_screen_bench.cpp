// What it takes to turn a live screen of 1920 by 1080 into H.264 units, and how long each picture is on its way.
#include <benchmark/benchmark.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

#include "async/runtime.hpp"
#include "media/display_selection.hpp"
#include "media/encoder_pictures_test.hpp"
#include "media/screen_encoder.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace {

using namespace zelto;
using namespace std::chrono_literals;
using platform::Rectangle;

constexpr std::uint32_t width = 1920, height = 1080, page_height = 7 * height;

/// A place on the screen that shows one piece of a page after the other. The first pixel of each piece is its number.
struct Scene {
  Rectangle area;
  std::uint32_t rows_per_step = 0;  // nothing moves
  Duration step = 16'667us;
  bool is_video = false;

  media::SharedFrame page() const {
    media::SharedFrame video[7];
    for (std::size_t i = 0; is_video && i < std::size(video); ++i)
      video[i] = media::test_pictures::video(width, height, i);
    return media::test_pictures::draw(
        width, page_height, [&](std::size_t x, std::size_t y) -> media::test_pictures::Bgr {
          if (x == static_cast<std::size_t>(area.left)) return {static_cast<int>(y & 255), static_cast<int>(y >> 8), 0};
          if (!is_video) return media::test_pictures::letter_pixel(x, y);
          const media::BgraFrame& frame = *video[y / height];
          const std::uint8_t* const pixel = &frame.pixels[y % height * frame.stride + 4 * x];
          return {pixel[0], pixel[1], pixel[2]};
        });
  }
};

const Scene still{{0, 0, width, height}};
const Scene typed_letters{{960, 640, 8, 16}, 16, 100ms};
const Scene scrolling_window{{300, 120, 1200, 800}, 24};
const Scene full_screen_video{{0, 0, width, height}, height, 16'667us, true};

double seconds_on(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

clockid_t clock_of(pid_t process) {
  clockid_t clock{};
  clock_getcpuclockid(process, &clock);
  return clock;
}

/// Shows the scene and remembers when.
class Painter {
public:
  Painter(const std::string& display, const Scene& scene) : scene_(scene), window_(display), shown_(page_height) {
    const media::SharedFrame page = scene.page();
    window_.load_page(width, page->pixels);
    window_.show_page({0, 0, width, height}, 0);
    if (scene.rows_per_step != 0) thread_ = std::jthread([this](const std::stop_token& stop) { run(stop); });
  }

  /// When the piece that this picture shows came to the screen.
  Instant shown_at(const media::BgraFrame& frame) const {
    const auto left = static_cast<std::size_t>(scene_.area.left), top = static_cast<std::size_t>(scene_.area.top);
    const std::uint8_t* const pixel = &frame.pixels[top * frame.stride + 4 * left];
    return shown_[pixel[0] + 256u * pixel[1]];
  }

  double cpu_seconds() const { return cpu_seconds_; }

private:
  void run(const std::stop_token& stop) {
    Instant next = SteadyClock::now();
    for (std::uint32_t top = 0; !stop.stop_requested(); top += scene_.rows_per_step) {
      if (top + scene_.area.height > page_height) top = 0;
      shown_[top] = SteadyClock::now();
      window_.show_page(scene_.area, top);
      cpu_seconds_ = seconds_on(CLOCK_THREAD_CPUTIME_ID);
      std::this_thread::sleep_until(next += scene_.step);
    }
  }

  const Scene scene_;
  platform::WatcherWindow window_;
  std::vector<std::atomic<Instant>> shown_;
  std::atomic<double> cpu_seconds_ = 0;
  std::jthread thread_;
};

struct Delays {
  std::vector<double> since_change;  // milliseconds until the unit was ready
  std::vector<double> since_capture;
};

/// What a host's loop does, without a path to a viewer.
async::Awaitable<Delays> encode_live(std::shared_ptr<media::FrameSlot> slot, const media::ScreenEncoderJob& job,
                                     const Painter& painter, Duration duration) {
  const auto age = [](Instant then) {
    return std::chrono::duration<double, std::milli>(SteadyClock::now() - then).count();
  };
  const Instant start = SteadyClock::now();
  Delays delays;
  std::uint64_t seen = 0;
  while (true) {
    const auto next = co_await async::race(slot->newer_than(seen), async::at(start + duration));
    if (next.index() == 1) co_return delays;
    const media::CapturedFrame captured = std::get<0>(next).value();
    seen = captured.sequence;
    const auto time = std::chrono::duration_cast<std::chrono::microseconds>(SteadyClock::now().time_since_epoch());
    const auto answer = co_await job.encode({captured.frame, static_cast<std::uint64_t>(time.count())}).receive();
    if (!answer.value().value().unit) continue;
    delays.since_change.push_back(age(painter.shown_at(*captured.frame)));
    delays.since_capture.push_back(age(captured.frame->captured_at));
  }
}

double percentile(std::vector<double>& values, double share) {
  if (values.empty()) return 0;
  const auto place = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<double>(values.size() - 1));
  std::nth_element(values.begin(), place, values.end());
  return *place;
}

void live_screen(benchmark::State& state, const Scene& scene) {
  const platform::VirtualServer server({width, height});
  const Painter painter(server.display(), scene);
  const auto worker = media::resolve_display_selection_for_host(platform::x11_seat(server.display()), "");
  const async::Runtime session({"session"});
  const auto job = media::start_screen_encoder(width, height, 8'000'000, false);
  const auto run = [&](Duration duration) {
    return session.spawn(encode_live(worker.slot(), job, painter, duration)).wait().value();
  };
  run(500ms);
  for (auto _ : state) {
    const auto own_cpu = [&] { return seconds_on(CLOCK_PROCESS_CPUTIME_ID) - painter.cpu_seconds(); };
    const double own_start = own_cpu(), server_start = seconds_on(clock_of(server.process()));
    constexpr double seconds = 3;
    Delays delays = run(std::chrono::duration_cast<Duration>(std::chrono::duration<double>(seconds)));
    const double own = own_cpu() - own_start;
    const auto units = static_cast<double>(delays.since_change.size());
    state.counters["units/s"] = units / seconds;
    state.counters["core%"] = 100 * own / seconds;
    state.counters["server%"] = 100 * (seconds_on(clock_of(server.process())) - server_start) / seconds;
    if (units == 0) continue;
    state.counters["cpu_ms/unit"] = 1000 * own / units;
    state.counters["capture_to_unit_ms"] = percentile(delays.since_capture, 0.5);
    state.counters["capture_to_unit_ms_95%"] = percentile(delays.since_capture, 0.95);
    state.counters["change_to_unit_ms"] = percentile(delays.since_change, 0.5);
    state.counters["change_to_unit_ms_95%"] = percentile(delays.since_change, 0.95);
  }
}

BENCHMARK_CAPTURE(live_screen, still, still)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(live_screen, typed_letters, typed_letters)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(live_screen, scrolling_window, scrolling_window)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK_CAPTURE(live_screen, full_screen_video, full_screen_video)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
