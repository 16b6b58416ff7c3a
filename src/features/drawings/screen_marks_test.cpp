#include "features/drawings/screen_marks.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <csignal>

#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "support/eventually.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

TEST(ScreenMarks, belong_to_their_viewers) {
  platform::VirtualServer server{{800, 300}};
  server.set_monitors({{"left", {0, 0, 400, 300}}, {"right", {400, 0, 400, 300}}});
  constexpr platform::Rectangle left{0, 0, 400, 300}, right{400, 0, 400, 300};
  constexpr std::uint32_t blue = 0x1e7bff, green = 0x22b14c, red = 0xba2034;
  const auto comes_to_show = [&](const platform::Rectangle& area, std::uint32_t color, bool wanted = true) {
    return test::eventually([&] { return (std::ranges::count(server.shown(area), color) > 0) == wanted; });
  };
  const Uuid anna = Uuid::random(), ben = Uuid::random();
  const auto marks = std::make_shared<ScreenMarks>(platform::x11_seat(server.display()));
  const auto draw = [&](const Uuid& viewer, std::uint8_t color, std::uint16_t top) {
    marks->draw(viewer, wire::drawing::Stroke{.color = color, .points = {{0, top}, {65535, top}}, .done = true});
  };
  marks->select_display("dxgi:0:1:right");
  marks->point(anna, "dxgi:0:0:left", wire::drawing::Point{40000, 40000});
  EXPECT_TRUE(comes_to_show(left, red));
  {
    const std::jthread both([&] { draw(ben, 2, 9000); });
    draw(anna, 3, 30000);
  }
  EXPECT_TRUE(comes_to_show(right, blue));
  EXPECT_TRUE(comes_to_show(right, green));
  const async::StopFlag ben_left, anna_left;
  ben_left.raise();
  marks->forget_at_end(ben, ben_left);
  EXPECT_TRUE(comes_to_show(right, green, false));
  EXPECT_TRUE(comes_to_show(right, blue));
  EXPECT_TRUE(comes_to_show(left, red)) << "anna still points there";
  EXPECT_TRUE(comes_to_show(left, blue, false));

  marks->select_display("dxgi:0:0:left");
  EXPECT_TRUE(comes_to_show(left, blue)) << "drawings go where the viewer looks";
  EXPECT_TRUE(comes_to_show(right, blue, false));
  marks->clear();
  EXPECT_TRUE(comes_to_show(left, blue, false));
  EXPECT_TRUE(comes_to_show(left, red, false));

  marks->point(anna, "dxgi:0:0:left", wire::drawing::Point{40000, 40000});
  marks->forget_at_end(anna, anna_left);
  EXPECT_TRUE(comes_to_show(left, red)) << "until her session ends, not just a connection";
  anna_left.raise();
  EXPECT_TRUE(comes_to_show(left, red, false));
}

TEST(ScreenMarks, keep_no_application_from_quitting_when_the_screen_hangs) {
  const platform::VirtualServer server;
  auto marks = std::make_shared<ScreenMarks>(platform::x11_seat(server.display()));
  marks->point(Uuid::random(), {}, wire::drawing::Point{40000, 40000});
  std::this_thread::sleep_for(200ms);
  ::kill(server.process(), SIGSTOP);
  marks->point(Uuid::random(), {}, wire::drawing::Point{0, 0});
  std::this_thread::sleep_for(200ms);
  const Instant start = SteadyClock::now();
  marks.reset();
  EXPECT_LT(SteadyClock::now() - start, 5s);
  ::kill(server.process(), SIGCONT);
}

}  // namespace
}  // namespace zelto::features
