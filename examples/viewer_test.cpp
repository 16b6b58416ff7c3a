/*
 * Starts the example programs and checks what they print, what they show and how they end. Two
 * virtual displays stand for the two computers. The fixture paints one color on the host's
 * display, and a test waits until the middle of the viewer's display has it; keys go the other way
 * and are read from the painted window. The browser must be in place before the viewer first
 * starts, since signing in needs it.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstdio>
#include <regex>
#include <thread>

#include "base/error.hpp"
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
  ViewerExample() { hosts_window_.paint({0, 0, 1280, 800}, color_); }

  /// Whether the viewer's screen has about the host's color in its middle: the way through a video changes it a little.
  bool shows_host() const {
    const auto capture = media::resolve_display_selection_for_host(platform::x11_seat(viewers_screen_.display()), "");
    const auto frame = capture.slot()->wait_for_captured_frame(0, 5s).value().frame;
    // Halving the height before multiplying lands on the start of a row: with 1280 by 800 pixels
    // it is row 400, and then 640 * 4 = 2560 bytes to the right.
    const std::uint8_t* const pixel = &frame->pixels[frame->height / 2 * frame->stride + frame->width / 2 * 4];
    const auto is_near = [&](int part) {
      // Byte 0 is compared with the lowest byte of color_, 0xc0 = 192, then come 0x40 = 64 and
      // 0x20 = 32. For 192 the values 183 to 201 pass. Without the cast the difference would be
      // unsigned and never negative.
      return std::abs(pixel[part] - static_cast<int>(color_ >> 8 * part & 255)) < 10;
    };
    return is_near(0) && is_near(1) && is_near(2);
  }

  /// Lets the person of a personal space see the computer with that number.
  platform::WatchedProgram start_viewer(const std::string& number) const {
    // Graphics drivers leave things behind, which is not the example's fault.
    return platform::WatchedProgram({ZELTO_VIEWER, number, home_ / "application"},
                                    {.environment = {{"ASAN_OPTIONS", "detect_leaks=0"},
                                                     {"DISPLAY", viewers_screen_.display()},
                                                     {"PATH", programs_.string() + ":" + std::getenv("PATH")}}});
  }

  void wait_for_picture() const {
    for (const Instant end = SteadyClock::now() + 20s; !shows_host();) {
      require(SteadyClock::now() < end, "The viewer shows no picture");
      std::this_thread::sleep_for(20ms);
    }
  }

  LocalServices services_;
  const platform::VirtualServer hosts_screen_, viewers_screen_;
  static constexpr std::uint32_t color_ = 0x2040c0;
  // Declared after hosts_screen_, because it opens on that display and must be gone before its
  // server ends.
  platform::WatcherWindow hosts_window_{hosts_screen_.display()};
  // start_viewer puts this folder first in PATH, so a browser there is found before the system's.
  const std::filesystem::path programs_ = home_ / "programs";
};

TEST(Examples, say_how_to_call_them) {
  const std::pair<const char*, const char*> cases[] = {{ZELTO_HOST, "Usage: host DATA-FOLDER\n"},
                                                       {ZELTO_VIEWER, "Usage: viewer CONNECTION-ID [DATA-FOLDER]\n"}};
  for (const auto& [program, usage] : cases) {
    const platform::ProgramRun run = platform::run_program({program}, 20s, 1000);
    EXPECT_EQ(run.exit_code, 2);
    EXPECT_EQ(run.errors, usage);
  }
}

TEST_F(ViewerExample, does_not_run_where_nobody_would_see_it) {
  // What SDL takes when no display can be reached.
  const platform::ProgramRun run =
      platform::run_program({ZELTO_VIEWER, "200000001", home_ / "application"}, 10s, 1000,
                            {.environment = {{"ASAN_OPTIONS", "detect_leaks=0"}, {"SDL_VIDEODRIVER", "offscreen"}}});
  EXPECT_EQ(run.exit_code, 1);
  EXPECT_EQ(run.errors, "There is no window to be had: no display can be reached\n");
}

TEST_F(ViewerExample, shows_a_screen_and_types_there) {
  SignedInComputer host(home_ / "host", "Workshop", "pia@example.com", hosts_screen_.display());

  add_browser(programs_, "pia@example.com");
  platform::WatchedProgram viewer = start_viewer(std::to_string(host.number()));
  agree_to_request(host);
  wait_for_picture();

  constexpr std::uint8_t key_h = 43, key_i = 31, key_shift = 50, key_left = 113;
  const platform::PersonsHands hands(viewers_screen_.display());
  const auto type = [&](std::uint8_t key) {
    hands.key(key, true);
    hands.key(key, false);
  };
  // Shift must be up again before key_i, or the text would be "HI".
  hands.key(key_shift, true);
  type(key_h);
  hands.key(key_shift, false);
  type(key_i);
  EXPECT_EQ(hosts_window_.wait_for_text(2), "Hi");
  type(key_left);
  // The left arrow writes no text, so it is looked for among the events. Its release follows its
  // press, which is then there for the next check.
  hosts_window_.events_until(
      [](const auto& events) { return std::ranges::find(events, "key release Left") != events.end(); });
  EXPECT_THAT(hosts_window_.wait_for_events(1), testing::Contains("key Left"));

  viewer.end(20s);
  EXPECT_EQ(viewer.wait(0s), 0);
  EXPECT_EQ(*host.reach("ready")["phase"].text(), "ready");

  std::filesystem::remove_all(programs_);  // its next run needs no browser: the sign-in still holds
  platform::WatchedProgram next_run = start_viewer(std::to_string(host.number()));
  // Nobody agrees this time, so the viewer is also ended while its request is still open.
  EXPECT_EQ(*host.reach("incoming")["phase"].text(), "incoming");
  next_run.end(20s);
  EXPECT_EQ(next_run.wait(0s), 0);
}

/// The example of the side that gets help, which is told everything by lines.
TEST_F(ViewerExample, helps_somebody_without_an_account) {
  const std::filesystem::path told = home_ / "told";
  // {0} serves twice, as the user's data folder and as the argument DATA-FOLDER. popen gives one
  // direction only, here the host's input, so its output goes to a file that wait_to_read reads
  // again and again.
  const std::string command = fmt::format("XDG_DATA_HOME={0} DISPLAY={1} {2} {0} >{3}", (home_ / "host").string(),
                                          hosts_screen_.display(), ZELTO_HOST, told.string());
  std::FILE* const host = ::popen(command.c_str(), "w");
  const auto say = [&](const char* line) {
    std::fputs(line, host);
    std::fflush(host);
  };
  // Returns what the first parentheses in the pattern match, so fixed sentences need them too. The
  // whole file is searched each time, so earlier lines match as well.
  const auto wait_to_read = [&](const char* pattern) {
    std::smatch found;
    for (const Instant end = SteadyClock::now() + 20s;;) {
      const std::string text = content(told);
      if (std::regex_search(text, found, std::regex(pattern))) return found.str(1);
      require(SteadyClock::now() < end, "The host says only: " + text);
      std::this_thread::sleep_for(20ms);
    }
  };

  add_browser(programs_, "pia@example.com");
  platform::WatchedProgram viewer = start_viewer(wait_to_read("Your number: (\\d{9})\n"));
  wait_to_read("(yes or no)");
  say("yes\n");
  wait_for_picture();
  say("\n");
  wait_to_read("(Session closed)");
  say("\n");
  // Waits for the host to end; 0 also means that its own exit code was 0.
  EXPECT_EQ(::pclose(host), 0);
  viewer.end(20s);
}

}  // namespace
}  // namespace zelto::test
