#include <gmock/gmock.h>

#include <thread>

#include "media/display_selection.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/programs.hpp"
#include "platform/scripted/persons_hands.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/local_services.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;

class ViewerExample : public TestHome {
protected:
  /// Whether a screen has about this color in its middle: the way through a video changes it a little.
  static bool shows(const std::string& display, std::uint32_t color) {
    const auto capture = media::resolve_display_selection_for_host(platform::x11_seat(display), "");
    const auto frame = capture.slot()->wait_for_captured_frame(0, 5s).value().frame;
    const std::uint8_t* const pixel = &frame->pixels[frame->height / 2 * frame->stride + frame->width / 2 * 4];
    const auto is_near = [&](int part) {
      return std::abs(pixel[part] - static_cast<int>(color >> 8 * part & 255)) < 10;
    };
    return is_near(0) && is_near(1) && is_near(2);
  }

  LocalServices services_;
  const platform::VirtualServer hosts_screen_, viewers_screen_;
};

TEST_F(ViewerExample, shows_a_screen_and_types_there) {
  constexpr std::uint32_t color = 0x2040c0;
  platform::WatcherWindow window(hosts_screen_.display());
  window.paint({0, 0, 1280, 800}, color);
  SignedInComputer host(home_ / "host", "Workshop", "pia@example.com", hosts_screen_.display());

  const std::string programs = home_ / "programs";
  add_browser(programs, "pia@example.com");
  const platform::CommandLine command = {ZELTO_VIEWER, std::to_string(host.number()), home_ / "application"};
  // Graphics drivers leave things behind, which is not the example's fault.
  const platform::Surroundings surroundings = {.environment = {{"ASAN_OPTIONS", "detect_leaks=0"},
                                                               {"DISPLAY", viewers_screen_.display()},
                                                               {"PATH", programs + ":" + std::getenv("PATH")}}};
  platform::WatchedProgram viewer(command, surroundings);
  agree_to_request(host);
  for (const Instant end = SteadyClock::now() + 20s; !shows(viewers_screen_.display(), color);) {
    ASSERT_TRUE(SteadyClock::now() < end);
    std::this_thread::sleep_for(20ms);
  }

  constexpr std::uint8_t key_h = 43, key_i = 31, key_shift = 50, key_left = 113;
  const platform::PersonsHands hands(viewers_screen_.display());
  const auto type = [&](std::uint8_t key) {
    hands.key(key, true);
    hands.key(key, false);
  };
  hands.key(key_shift, true);
  type(key_h);
  hands.key(key_shift, false);
  type(key_i);
  EXPECT_EQ(window.wait_for_text(2), "Hi");
  type(key_left);
  window.events_until([](const auto& events) { return std::ranges::find(events, "key release Left") != events.end(); });
  EXPECT_THAT(window.wait_for_events(1), testing::Contains("key Left"));

  viewer.end(20s);
  EXPECT_EQ(viewer.wait(0s), 0);
  EXPECT_EQ(*host.reach("ready")["phase"].text(), "ready");

  std::filesystem::remove_all(programs);  // its next run needs no browser: the sign-in still holds
  platform::WatchedProgram next_run(command, surroundings);
  EXPECT_EQ(*host.reach("incoming")["phase"].text(), "incoming");
  next_run.end(20s);
  EXPECT_EQ(next_run.wait(0s), 0);
}

}  // namespace
}  // namespace zelto::test
