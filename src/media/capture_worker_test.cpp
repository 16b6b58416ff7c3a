#include "media/capture_worker.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "async/cell.hpp"
#include "base/error.hpp"
#include "media/display_selection.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/scripted_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace zelto::media {
namespace {

using platform::DisplayOutput;
using platform::Failure;
using platform::ScriptedSeat;
using platform::VirtualServer;
using platform::WatcherWindow;
using std::chrono::milliseconds;
using std::chrono::seconds;

using Script = ScriptedSeat::Script;

constexpr std::uint32_t red = 0xff0000;
constexpr std::uint32_t green = 0x00ff00;

std::uint32_t color_at(const BgraFrame& frame, std::size_t x, std::size_t y) {
  const std::uint8_t* const pixel = &frame.pixels[y * frame.stride + 4 * x];
  return static_cast<std::uint32_t>(pixel[2] << 16 | pixel[1] << 8 | pixel[0]);
}

/// The next picture that fulfils a condition; fails the test when none comes.
template <class Condition>
SharedFrame wait_for_picture(const CaptureWorker& worker, Condition&& is_wanted) {
  std::uint64_t seen = 0;
  const Instant end = SteadyClock::now() + seconds(10);
  while (SteadyClock::now() < end) {
    const CaptureResult result = worker.slot()->wait_for_captured_frame(seen, milliseconds(200));
    if (!result) {
      if (result.error().kind == CaptureError::Kind::timed_out) continue;
      ADD_FAILURE() << capture_error_text(result.error());
      return nullptr;
    }
    seen = result->sequence;
    if (is_wanted(*result->frame)) return result->frame;
  }
  ADD_FAILURE() << "no such picture";
  return nullptr;
}

std::string start_failure(const std::shared_ptr<ScriptedSeat>& seat, const DisplayInfo& target) {
  try {
    start_capture_worker(seat, target);
  } catch (const EngineError& error) {
    return error.what();
  }
  return "started";
}

const DisplayInfo small_display{"one", 0, 0, 0, 0, 2, 1};

std::shared_ptr<ScriptedSeat> seat_with_small_display() {
  auto seat = std::make_shared<ScriptedSeat>();
  seat->with_script([](Script& script) {
    script.outputs = std::vector<DisplayOutput>{{.name = "one", .right = 2, .bottom = 1}};
    script.region = Bytes{9, 9, 9, 0, 9, 9, 9, 0};
  });
  return seat;
}

TEST(CaptureWorker, StartsWithoutADisplayAndWaitsForIt) {
  const auto seat = seat_with_small_display();
  seat->with_script([](Script& script) { script.outputs->at(0).is_attached = false; });
  CaptureWorker worker = start_capture_worker(seat, small_display);
  EXPECT_EQ(worker.slot()->wait_for_captured_frame(0, milliseconds(150)).error().kind, CaptureError::Kind::timed_out);
  // It comes back on another desktop and with another resolution.
  seat->with_script([](Script& script) {
    script.outputs->at(0).is_attached = true;
    script.outputs->at(0).right = 1;
    script.input_desktop = "Winlogon";
  });
  EXPECT_EQ(wait_for_picture(worker, [](const BgraFrame&) { return true; })->width, 1u);
  EXPECT_EQ(worker.stop_capture_worker(), std::nullopt);
  EXPECT_EQ(worker.slot()->wait_for_captured_frame(0, seconds(5)).error().kind, CaptureError::Kind::stopped);
  EXPECT_EQ(worker.stop_capture_worker(), std::nullopt) << "stopping twice";
}

TEST(CaptureWorker, StartsAlsoWhileDisplaysAreBeingSwitched) {
  const auto seat = seat_with_small_display();
  seat->with_script([](Script& script) { script.stream_failure = Failure::not_found(); });
  const std::jthread system([&] {
    std::this_thread::sleep_for(milliseconds(100));
    seat->with_script([](Script& script) { script.stream_failure.reset(); });
  });
  CaptureWorker worker = resolve_display_selection_for_host(seat, "dxgi:0:0:one");
  EXPECT_EQ(wait_for_picture(worker, [](const BgraFrame&) { return true; })->width, 2u);
}

TEST(CaptureWorker, SaysWhyItCannotStart) {
  const auto seat = seat_with_small_display();
  seat->with_script([](Script& script) {
    script.stream_failure = Failure::belongs_to_wayland();
    script.is_interactive = false;
  });
  EXPECT_EQ(
      start_failure(seat, small_display),
      "capture stopped: Wayland lets nobody share this screen. Sign out, and choose a desktop with X11 or Xorg where "
      "you sign in");
  EXPECT_EQ(start_failure(seat, {"gone", 0, 7, 0, 0, 2, 1}),
            "capture stopped: Windows desktop capture failed (0x887A0002)");
}

TEST(CaptureWorker, EndsWithTheErrorThatStoppedIt) {
  const auto seat = seat_with_small_display();
  seat->with_script([](Script& script) { script.pictures = {tl::unexpected(Failure::system_call(12))}; });
  CaptureWorker worker = start_capture_worker(seat, small_display);
  const std::string sentence = "capture stopped: Windows desktop capture failed (0x8007000C)";
  EXPECT_EQ(capture_error_text(worker.slot()->wait_for_captured_frame(0, seconds(5)).error()), sentence);
  EXPECT_EQ(worker.stop_capture_worker(), sentence);
}

TEST(CaptureWorker, ShowsThatItsThreadBroke) {
  const auto seat = seat_with_small_display();
  seat->with_script([](Script& script) { script.during_grab = [](Script&) { throw std::runtime_error("broken"); }; });
  CaptureWorker worker = start_capture_worker(seat, small_display);
  EXPECT_EQ(capture_error_text(worker.slot()->wait_for_captured_frame(0, seconds(5)).error()),
            "capture stopped: Display capture owner failed");
  EXPECT_EQ(worker.stop_capture_worker(), "Display capture owner failed");
}

TEST(CaptureWorker, GivesUpOnAThreadThatHangs) {
  const auto seat = seat_with_small_display();
  std::promise<void> end;
  const std::shared_future<void> hanging = end.get_future().share();
  seat->with_script([&](Script& script) { script.during_grab = [hanging](Script&) { hanging.wait(); }; });
  CaptureWorker worker = start_capture_worker(seat, small_display);
  std::this_thread::sleep_for(milliseconds(100));
  const Instant start = SteadyClock::now();
  EXPECT_EQ(worker.stop_capture_worker(),
            "The display capture owner did not stop promptly; frame delivery has been revoked");
  EXPECT_LT(SteadyClock::now() - start, seconds(5));
  end.set_value();
}

TEST(CaptureWorker, FollowsAMonitorThatChanges) {
  VirtualServer server({1000, 500});
  server.set_monitors({{"left", {0, 0, 400, 300}}, {"right", {400, 0, 600, 500}}});
  WatcherWindow window(server.display());
  window.paint({400, 0, 600, 500}, red);
  const auto seat = platform::x11_seat(server.display());
  CaptureWorker worker = resolve_display_selection_for_host(seat, "dxgi:0:1:right");
  const auto has_width = [](std::uint64_t width) {
    return [=](const BgraFrame& frame) { return frame.width == width; };
  };
  EXPECT_EQ(color_at(*wait_for_picture(worker, has_width(600)), 599, 499), red);

  window.paint({600, 0, 10, 10}, green);
  wait_for_picture(worker, [](const BgraFrame& frame) { return color_at(frame, 200, 0) == green; });

  server.set_monitors({{"left", {0, 0, 600, 300}}, {"right", {600, 0, 400, 500}}});
  const SharedFrame moved = wait_for_picture(worker, has_width(400));
  EXPECT_EQ(color_at(*moved, 0, 0), green);
  EXPECT_EQ(color_at(*moved, 10, 0), red);

  // As when the lid of a laptop is closed.
  server.set_monitors({{"right", {0, 0, 500, 500}}});
  wait_for_picture(worker, has_width(500));
  EXPECT_EQ(worker.stop_capture_worker(), std::nullopt);
}

TEST(CaptureWorker, ShowsAnotherMonitorWhileItsOwnIsUnplugged) {
  const VirtualServer::Monitor left{"left", {0, 0, 400, 300}}, right{"right", {400, 0, 600, 500}};
  VirtualServer server({1000, 500});
  server.set_monitors({left, right});
  WatcherWindow window(server.display());
  CaptureWorker worker = resolve_display_selection_for_host(platform::x11_seat(server.display()), "dxgi:0:1:right");
  const auto has_width = [](std::uint64_t width) { return [=](const BgraFrame& f) { return f.width == width; }; };
  wait_for_picture(worker, has_width(600));
  auto changes = worker.shown().changes();

  const Instant start = SteadyClock::now();
  server.set_monitors({left});
  std::this_thread::sleep_for(milliseconds(500));
  server.set_monitors({left, right});
  const bool was_short = SteadyClock::now() - start < seconds(2);
  window.paint({400, 0, 600, 500}, green);
  wait_for_picture(worker, [](const BgraFrame& frame) { return frame.width == 600 && color_at(frame, 0, 0) == green; });
  if (was_short) EXPECT_FALSE(changes.try_take()) << "it was only switched off and on";

  server.set_monitors({left});
  wait_for_picture(worker, has_width(400));
  EXPECT_EQ(worker.shown().get(), "dxgi:0:0:left");
  server.set_monitors({right, left});
  wait_for_picture(worker, has_width(600));
  EXPECT_EQ(worker.shown().get(), "dxgi:0:1:right") << "the one that was wanted, wherever it is plugged in";
}

TEST(CaptureWorker, FollowsThePersonToAnotherServer) {
  // As when the sign-in screen takes the place of the desktop and gives it back.
  const VirtualServer desktop({640, 480});
  const VirtualServer sign_in({800, 600});
  for (const std::string_view target : {"dxgi:0:0:screen", "dxgi-all"}) {
    SCOPED_TRACE(target);
    WatcherWindow(desktop.display()).paint({0, 0, 640, 480}, red);
    async::Cell<std::string> active(desktop.display());
    const auto seat =
        platform::x11_seat(desktop.display(), [active] { return platform::Result<std::string>(active.get()); });
    CaptureWorker worker = resolve_display_selection_for_host(seat, target);
    const auto has_width = [](std::uint64_t width) { return [=](const BgraFrame& f) { return f.width == width; }; };
    wait_for_picture(worker, has_width(640));
    active.set(sign_in.display());
    wait_for_picture(worker, has_width(800));
    active.set(desktop.display());
    wait_for_picture(worker, has_width(640));
    EXPECT_EQ(worker.stop_capture_worker(), std::nullopt);
  }
}

TEST(CaptureWorker, CapturesAllDisplaysAndTheirNewArrangement) {
  VirtualServer server({1000, 500});
  server.set_monitors({{"left", {0, 0, 400, 300}}, {"right", {400, 0, 600, 500}}});
  WatcherWindow window(server.display());
  window.paint({390, 10, 20, 20}, green);
  CaptureWorker worker = resolve_display_selection_for_host(platform::x11_seat(server.display()), "dxgi-all");
  const SharedFrame all = wait_for_picture(worker, [](const BgraFrame& frame) { return frame.width == 1000; });
  EXPECT_EQ(color_at(*all, 390, 10), green);
  EXPECT_EQ(color_at(*all, 409, 29), green);
  server.set_monitors({{"left", {0, 0, 400, 300}}});
  wait_for_picture(worker, [](const BgraFrame& frame) { return frame.width == 400 && frame.height == 300; });
  EXPECT_EQ(worker.stop_capture_worker(), std::nullopt);
}

}  // namespace
}  // namespace zelto::media
