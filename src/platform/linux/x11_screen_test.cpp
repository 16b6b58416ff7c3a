#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <cstring>

#include "platform/linux/x11_area_copy.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace zelto::platform {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr std::uint32_t red = 0xff0000;
constexpr std::uint32_t green = 0x00ff00;
constexpr std::uint32_t blue = 0x0000ff;

std::uint32_t pixel(std::span<const std::uint8_t> memory, std::size_t pitch, std::size_t x, std::size_t y) {
  std::uint32_t value = 0;
  std::memcpy(&value, memory.data() + y * pitch + 4 * x, sizeof(value));
  return value & 0xffffff;
}

std::uint32_t pixel(const Result<ScreenPicture>& picture, std::size_t x, std::size_t y) {
  return picture ? pixel(picture->memory, picture->pitch, x, y) : 0xbad;
}

/// A screen with a monitor of 400x300 on the left, and one of 600x500 beside it.
struct TwoMonitors {
  explicit TwoMonitors(std::vector<std::string> arguments = {}) : server({1000, 500, std::move(arguments)}) {
    server.set_monitors({{"left", {0, 0, 400, 300}}, {"right", {400, 0, 600, 500}}});
  }
  DisplayOutput output(std::size_t index) const { return seat->displays().outputs().value().at(index); }

  VirtualServer server;
  WatcherWindow window{server.display()};
  std::shared_ptr<Seat> seat = x11_seat(server.display());
};

TEST(X11Displays, AreTheMonitorsInTheirOrder) {
  const TwoMonitors screen;
  const DisplayOutput right = screen.output(1);
  EXPECT_EQ(screen.output(0).name, "left");
  EXPECT_EQ(right.name, "right");
  EXPECT_EQ(std::tuple(right.adapter, right.output), std::tuple(0u, 1u));
  EXPECT_EQ(std::tuple(right.left, right.top, right.right, right.bottom), std::tuple(400, 0, 1000, 500));
  EXPECT_EQ(screen.seat->displays().virtual_bounds(), (Rectangle{0, 0, 1000, 500}));
}

TEST(X11Displays, SayThatWaylandHasThemWhereThereIsNoXServer) {
  const auto seat = x11_seat("");
  Displays& displays = seat->displays();
  unsetenv("WAYLAND_DISPLAY");
  EXPECT_EQ(displays.outputs().error(), Failure::not_found());
  setenv("WAYLAND_DISPLAY", "wayland-0", 1);
  EXPECT_EQ(displays.outputs().error(), Failure::belongs_to_wayland());
  unsetenv("WAYLAND_DISPLAY");
}

TEST(X11Displays, KnowTheCursorByItsName) {
  TwoMonitors screen;
  const std::pair<const char*, PointerShape> cases[] = {
      {"xterm", PointerShape::ibeam},      {"text", PointerShape::ibeam},
      {"hand2", PointerShape::pointing},   {"fd_double_arrow", PointerShape::resize_nesw},
      {"left_ptr", PointerShape::arrow},   {"left_ptr_watch", PointerShape::wait},
      {"my drawing", PointerShape::arrow},
  };
  for (const auto& [name, shape] : cases) {
    SCOPED_TRACE(name);
    screen.window.set_cursor(name);
    EXPECT_EQ(screen.seat->displays().pointer_shape(), shape);
  }
}

TEST(X11Screen, StreamsEachChangeOfItsMonitorExactly) {
  // Pictures come through the socket where the server shares no memory.
  for (const bool shares_memory : {true, false}) {
    SCOPED_TRACE(shares_memory);
    TwoMonitors screen(shares_memory ? std::vector<std::string>{} : std::vector<std::string>{"-extension", "MIT-SHM"});
    screen.window.paint({400, 0, 1, 1}, red);
    const auto stream = screen.seat->screen().open_stream(screen.output(1)).value();
    auto picture = stream->next_picture(milliseconds(1));
    ASSERT_TRUE(picture);
    EXPECT_EQ(std::tuple(picture->width, picture->height), std::tuple(600u, 500u));
    EXPECT_EQ(pixel(picture, 0, 0), red);
    EXPECT_EQ(pixel(picture, 1, 0), 0u);
    EXPECT_EQ(pixel(picture, 599, 499), 0u);

    EXPECT_EQ(stream->next_picture(milliseconds(50)).error().kind, Failure::Kind::timed_out) << "nothing changed";
    screen.window.paint({0, 0, 100, 100}, green);
    EXPECT_EQ(stream->next_picture(milliseconds(50)).error().kind, Failure::Kind::timed_out) << "the other one changed";

    screen.window.paint({990, 490, 10, 10}, blue);
    screen.window.paint({500, 200, 10, 10}, green);
    picture = stream->next_picture(seconds(5));
    EXPECT_EQ(pixel(picture, 599, 499), blue);
    EXPECT_EQ(pixel(picture, 589, 489), 0u);
    EXPECT_EQ(pixel(picture, 100, 200), green);
    EXPECT_EQ(pixel(picture, 0, 0), red);
  }
}

TEST(X11Screen, PutsQuickChangesTogether) {
  TwoMonitors screen;
  const auto stream = screen.seat->screen().open_stream(screen.output(0)).value();
  ASSERT_TRUE(stream->next_picture(milliseconds(1)));
  const Instant start = SteadyClock::now();
  int pictures = 0;
  for (std::uint32_t color = 1; SteadyClock::now() < start + milliseconds(320); ++color) {
    screen.window.paint({0, 0, 10, 10}, color);
    if (stream->next_picture(Duration(0))) ++pictures;
  }
  EXPECT_LE(pictures, 21);
  EXPECT_GE(pictures, 5);
}

TEST(X11Screen, LooksSeldomWhileOnlyTheOtherMonitorIsBusy) {
  TwoMonitors screen;
  const auto copy = X11AreaCopy::open(screen.server.display(), {0, 0, 400, 300}).value();
  ASSERT_TRUE(copy->refresh());
  const std::jthread painter([&](const std::stop_token& stop) {
    for (std::uint32_t color = 1; !stop.stop_requested(); ++color) {
      screen.window.paint({400, 0, 10, 10}, color);
      std::this_thread::sleep_for(milliseconds(1));
    }
  });
  const auto requests = [&] { return xcb_no_operation(copy->connection()).sequence; };
  const auto before = requests();
  EXPECT_FALSE(copy->wait_for_change(milliseconds(320)).value());
  EXPECT_LE(requests() - before, 2 * 21u) << "two for each look";
}

TEST(X11Screen, LosesAStreamWithItsMonitorServerOrSession) {
  enum class Event { none, other_monitor, resized, removed, switched_away, server_ended };
  const std::pair<Event, std::optional<Failure::Kind>> cases[] = {
      {Event::none, Failure::Kind::timed_out},
      {Event::other_monitor, Failure::Kind::timed_out},
      {Event::resized, Failure::Kind::access_lost},
      {Event::removed, Failure::Kind::access_lost},
      {Event::switched_away, Failure::Kind::access_lost},
      {Event::server_ended, Failure::Kind::access_lost},
  };
  for (const auto& [event, expected] : cases) {
    SCOPED_TRACE(static_cast<int>(event));
    TwoMonitors screen;
    std::string active = screen.server.display();
    const auto seat = x11_seat(active, [&] { return Result<std::string>(active); });
    const auto stream = seat->screen().open_stream(screen.output(1)).value();
    ASSERT_TRUE(stream->next_picture(milliseconds(1)));
    const VirtualServer::Monitor right{"right", {400, 0, 600, 500}};
    if (event == Event::other_monitor) screen.server.set_monitors({{"left", {0, 0, 300, 300}}, right});
    if (event == Event::resized)
      screen.server.set_monitors({{"left", {0, 0, 400, 300}}, {"right", {400, 0, 600, 400}}});
    if (event == Event::removed) screen.server.set_monitors({{"left", {0, 0, 400, 300}}});
    if (event == Event::switched_away) active = ":another";
    if (event == Event::server_ended) screen.server.stop();
    EXPECT_EQ(stream->next_picture(milliseconds(30)).error().kind, expected);
  }
}

TEST(X11Screen, CopiesRegionsAcrossMonitors) {
  for (const bool tells_of_changes : {true, false}) {
    SCOPED_TRACE(tells_of_changes);
    TwoMonitors screen(tells_of_changes ? std::vector<std::string>{}
                                        : std::vector<std::string>{"-extension", "DAMAGE"});
    EXPECT_EQ(screen.seat->screen().open_stream(screen.output(0)).has_value(), tells_of_changes);
    const auto region = screen.seat->screen().open_region({300, 100, 200, 100}).value();
    screen.window.paint({390, 110, 20, 20}, blue);
    EXPECT_TRUE(region->wait_for_change(milliseconds(1)).value());
    auto memory = region->grab_region().value();
    EXPECT_EQ(memory.size(), 200u * 100 * 4);
    EXPECT_EQ(pixel(memory, 800, 90, 10), blue);
    EXPECT_EQ(pixel(memory, 800, 109, 29), blue);
    EXPECT_EQ(pixel(memory, 800, 110, 29), 0u);
    EXPECT_EQ(region->wait_for_change(milliseconds(40)).value(), !tells_of_changes);
    screen.window.paint({499, 199, 1, 1}, red);
    EXPECT_TRUE(region->wait_for_change(milliseconds(300)).value());
    memory = region->grab_region().value();
    EXPECT_EQ(pixel(memory, 800, 199, 99), red);
  }
}

TEST(X11Screen, RefusesWhatIsNotOnIt) {
  const TwoMonitors screen;
  const Rectangle areas[] = {{-1, 0, 10, 10}, {0, 491, 10, 10}, {991, 0, 10, 10}, {0, 0, 0, 10}};
  for (const Rectangle& area : areas) EXPECT_FALSE(screen.seat->screen().open_region(area)) << area.left;
}

TEST(X11Desktops, AreThereAgainWithTheNextServer) {
  std::optional<VirtualServer> server(std::in_place);
  const std::string display = server->display();
  const auto seat = x11_seat(display);
  EXPECT_TRUE(seat->displays().outputs());
  server.reset();
  server.emplace(VirtualServer::Options{.arguments = {display}});  // as after somebody has signed out
  EXPECT_TRUE(seat->displays().outputs());
}

TEST(X11Desktops, AreServersThatThreadsMoveBetween) {
  const VirtualServer first({640, 480});
  const VirtualServer second({800, 600});
  Result<std::string> active = first.display();
  const auto seat = x11_seat(first.display(), [&] { return active; });
  EXPECT_EQ(seat->desktops().thread_desktop(), first.display());
  active = second.display();
  EXPECT_EQ(seat->desktops().input_desktop(), second.display());
  EXPECT_EQ(seat->displays().virtual_bounds()->width, 640u) << "the thread has not moved";
  ASSERT_TRUE(seat->desktops().move_thread(second.display()));
  EXPECT_EQ(seat->displays().virtual_bounds()->width, 800u);
  std::thread([&] {
    EXPECT_EQ(seat->desktops().thread_desktop(), first.display()) << "each thread moves alone";
  }).join();

  EXPECT_FALSE(seat->desktops().move_thread(":99999"));
  EXPECT_EQ(seat->desktops().thread_desktop(), second.display());
  active = tl::unexpected(Failure::access_denied());
  EXPECT_EQ(seat->screen().open_region({0, 0, 10, 10}).error().kind, Failure::Kind::access_denied);
}

}  // namespace
}  // namespace zelto::platform
