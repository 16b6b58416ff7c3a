/*
 * Paints a virtual screen whose pictures can be told apart by time. The constructor writes a page
 * of generated text once and then starts a thread, and from then on scrolling only chooses which
 * rows of that page the window shows. Each shown position is noted in shown_ under the time drawn
 * with it, so look_back can later put the same picture back and capture it. The atomic motion_
 * steers the thread, while mutex_ guards shown_. The map grows by one entry per scroll step and is
 * not trimmed.
 */
#include "screen_link/moving_screen.hpp"

#include <array>
#include <chrono>
#include <random>
#include <string>

#include "media/display_selection.hpp"
#include "platform/linux/x11_seat.hpp"
#include "screen_link/time_mark.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t width = marked_screen_width, height = 1080;
constexpr std::uint32_t line_height = 20, page_height = 270 * line_height;
constexpr platform::Rectangle text_window{320, 180, 1280, 720};
constexpr platform::Rectangle typed_line{320, 920, 1280, line_height};
constexpr int rows_per_step = 8;
constexpr Duration step = 16'667us;
constexpr int steps_between_times = 13;  // no multiple of anything that a host does regularly

/// Lines as long as the window is wide, but for the last one of each paragraph.
std::string next_line(std::minstd_rand& random) {
  // The generator has a fixed seed, so each run gets the same page.
  constexpr std::array words = {"the",    "screen",  "of",      "a",     "computer", "is",     "shared", "with",
                                "person", "who",     "sees",    "it",    "from",     "far",    "away",   "and",
                                "helps",  "quickly", "because", "every", "letter",   "counts", "when",   "text",
                                "moves",  "in",      "window",  "like",  "this",     "one,",   "page",   "after"};
  // About one line in six ends early, at 0 to 99 characters. Whole words are appended until the
  // length is reached, so a line can overshoot by part of a word.
  const std::size_t length = random() % 6 == 0 ? random() % 100 : 190;
  std::string line;
  while (line.size() < length) line.append(words[random() % words.size()]).append(" ");
  return line;
}

}  // namespace

MovingScreen::MovingScreen() {
  // Four bytes per pixel, all white. The one extra line below page_height holds the typed text,
  // out of reach of the scrolling.
  window_.load_page(width, Bytes(std::size_t{4} * width * (page_height + line_height), 255));
  std::minstd_rand random(1);
  for (std::uint32_t base = line_height; base < page_height; base += line_height) {
    window_.write_on_page(text_window.left + 40, static_cast<std::int16_t>(base), next_line(random));
  }
  window_.paint({0, 0, width, height}, 0x3c5a78);
  show_text(0);
  // Started last, when the page and the first entry of shown_ exist. painter_ is also the last
  // member, so its destructor stops and joins the thread before window_ goes.
  painter_ = std::jthread([this](const std::stop_token& stop) { run(stop); });
}

void MovingScreen::show_typed_text() {
  constexpr std::size_t longest = 190;
  std::string line;
  for (const char letter : window_.wait_for_text(0)) {
    if (letter == '\b' && !line.empty()) {
      line.pop_back();
    } else if (letter == '\r') {
      line.clear();
    } else if (letter >= ' ' && letter <= '~') {
      line.push_back(letter);
    }
  }
  if (line.size() > longest) line.erase(0, line.size() - longest);
  // The prefix has 11 characters and the cursor one, so 190 typed characters fill exactly 202.
  // Padding a shorter line with spaces wipes what an earlier, longer one left there.
  line = "Type here: " + line + "_";
  line.resize(longest + 12, ' ');
  window_.write_on_page(typed_line.left + 20, page_height + line_height - 5, line);
  window_.show_page(typed_line, page_height);
}

void MovingScreen::run(const std::stop_token& stop) {
  Instant next = SteadyClock::now();
  std::uint32_t top = 0;
  int direction = -1;
  for (int steps = 0; !stop.stop_requested(); ++steps) {
    const Motion motion = motion_;
    if (motion == Motion::text) {
      // Turns by equality, so the steps must hit both ends exactly: the last position is 5400 -
      // 720 = 4680, which is 585 steps of 8. The first pass finds top at 0 and turns -1 into 1.
      if (top == 0 || top + text_window.height == page_height) direction = -direction;
      top += direction * rows_per_step;
      show_text(top);
    } else if (motion == Motion::time && steps % steps_between_times == 0) {
      // Thirteen steps of 16.667 ms put about 217 ms between two marks.
      window_.draw(time_mark_area, draw_time_mark(SteadyClock::now()));
    }
    // Counts from the planned time and not from now, so a late step does not shift those after it.
    std::this_thread::sleep_until(next += step);
  }
}

void MovingScreen::show_text(std::uint32_t top) {
  // Text and mark change together, so that no picture pairs new rows with an old time.
  window_.change_at_once([&] {
    window_.show_page(text_window, top);
    const Instant now = SteadyClock::now();
    window_.draw(time_mark_area, draw_time_mark(now));
    const std::lock_guard lock(mutex_);
    shown_[now] = top;
  });
}

media::SharedFrame MovingScreen::look_back(Instant drawn_at) {
  {
    const std::lock_guard lock(mutex_);
    // Finds the last position shown no later than drawn_at plus one unit of the mark. The
    // constructor has already shown row 0, so the map is not empty and next can be read after the
    // step back.
    auto next = shown_.upper_bound(drawn_at + time_mark_unit);
    if (next != shown_.begin()) --next;
    window_.show_page(text_window, next->second);
    window_.draw(time_mark_area, draw_time_mark(next->first));
  }
  const auto capture = media::resolve_display_selection_for_host(platform::x11_seat(server_.display()), "");
  return capture.slot()->wait_for_captured_frame(0, 5s).value().frame;
}

}  // namespace zelto::screen_link
