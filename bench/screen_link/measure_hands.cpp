/*
 * Measures a session between two signed-in applications from both sides: how long a key takes to a
 * window on the host's screen, and how the picture fares while text is typed. A key's time runs
 * from just before it is handed to the viewer until `KeyWindow` gets it from the X server. The
 * same typing is repeated alone, beside a moving picture, a file and a clipboard, each as the load
 * on one shared session. Each load is stopped or completed before the next begins, so the rows can
 * be compared.
 */
#include <fmt/format.h>
#include <poll.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "base/crypto.hpp"
#include "base/error.hpp"
#include "platform/linux/x11_connection.hpp"
#include "platform/linux/x11_seat.hpp"
#include "screen_link/moving_screen.hpp"
#include "screen_link/programs.hpp"
#include "screen_link/whole_session.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"

namespace zelto::screen_link {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;
using Motion = MovingScreen::Motion;

// How long each row is measured. The clipboard row can take longer, because its last crossing is
// completed.
constexpr Duration time_for_each = 2s;

/// Has the keyboard and cannot be seen, so that the screen below it goes on moving.
class KeyWindow {
public:
  explicit KeyWindow(const std::string& display) : x_(platform::X11Connection::open(display).value()) {
    const platform::X11Connection& x = *x_;
    const xcb_window_t window = xcb_generate_id(x);
    // The values must follow the order of the mask bits: first override-redirect, which keeps a
    // window manager from handling the window, then the events. Only presses are asked for, so
    // releases do not arrive as events.
    const std::array<std::uint32_t, 2> values = {1, XCB_EVENT_MASK_KEY_PRESS};
    xcb_create_window(x, 0, window, x.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT,
                      XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values.data());
    xcb_map_window(x, window);
    // X gives the focus only to a window that is viewable, so mapping comes first. The checked
    // request brings a refusal back as an error here.
    require(x.check(xcb_set_input_focus_checked(x, XCB_INPUT_FOCUS_POINTER_ROOT, window, XCB_CURRENT_TIME)).has_value(),
            "The window does not get the keyboard");
  }

  /// When the next key came.
  Instant next_key() const {
    const Instant end = SteadyClock::now() + 5s;
    while (SteadyClock::now() < end) {
      // The queue is asked before the descriptor, because xcb may already have read the event into
      // memory, where `poll` would not see it. The top bit of the type, which marks events sent by
      // other clients, is masked off. Waiting at most 100 ms at a time keeps the deadline in
      // force.
      const platform::X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x_)};
      if (event && (event->response_type & 0x7f) == XCB_KEY_PRESS) return SteadyClock::now();
      pollfd wanted{xcb_get_file_descriptor(*x_), POLLIN, 0};
      if (!event) poll(&wanted, 1, 100);
    }
    throw EngineError("A key did not arrive");
  }

private:
  const std::shared_ptr<platform::X11Connection> x_;
};

// The time starts when this is called, not when the result is first asked. As a default argument
// of `type` it is evaluated anew for each call.
std::function<bool()> for_a_while() {
  return [end = SteadyClock::now() + time_for_each] { return SteadyClock::now() < end; };
}

/// Types one letter after the other as long as it may, and prints how long they took to the window.
void type(const std::string& beside, test::EngineProcess& viewer, const std::string& session, const KeyWindow& window,
          const std::function<bool()>& may_go_on = for_a_while()) {
  std::vector<double> delays;
  while (may_go_on()) {
    // The window is watched from another thread before the key is pressed, so handing over the
    // input does not hold up noticing its arrival.
    auto arrival = std::async(std::launch::async, [&] { return window.next_key(); });
    const Instant pressed = SteadyClock::now();
    // The release goes out at once and not after the arrival, so the key is not held down while
    // the press is awaited.
    for (const bool down : {true, false}) {
      viewer.input(session, json::object({{"kind", "key"}, {"usage", 4}, {"down", down}}));
    }
    // Waits for this key before the next one is typed, so no two presses can be confused. A key
    // that never came throws here.
    delays.push_back(Milliseconds(arrival.get() - pressed).count());
    std::this_thread::sleep_for(5ms);
  }
  std::ranges::sort(delays);
  // Of 200 sorted delays these are numbers 100 and 198, counted from 0.
  fmt::print("{:<36}{:>6.1f} ms {:>6.1f} ms {:>6} keys\n", beside, delays[delays.size() / 2],
             delays[delays.size() * 99 / 100], delays.size());
  std::fflush(stdout);
}

/// Sends a file that takes longer than anybody types here. Gives its id at the sender.
json::Value begin_file(test::SignedInComputer& host, test::SignedInComputer& viewer,
                       const std::filesystem::path& home) {
  std::ofstream(home / "large").close();
  // Only the length is set, to 4 GiB. File systems with sparse files need hardly any space for it,
  // and nothing has to be written.
  std::filesystem::resize_file(home / "large", std::uintmax_t{4} << 30);
  const json::Value consent = viewer.status()["consent"], host_consent = host.status()["consent"];
  viewer.call("remote_file_send", json::object({{"consent", consent}, {"path", (home / "large").string()}}));
  json::Value offer;
  // The offer has to cross to the host first, so the host is asked every 10 ms, for at most 10 s.
  for (const Instant end = SteadyClock::now() + 10s; offer["phase"].text() != "offered";) {
    require(SteadyClock::now() < end, "The file was not offered");
    std::this_thread::sleep_for(10ms);
    offer = host.call("remote_file_status", json::object({{"consent", host_consent}}))["incoming"];
  }
  host.call("remote_file_accept",
            json::object({{"consent", host_consent}, {"id", offer["id"]}, {"path", (home / "received").string()}}));
  // The sender's consent is paired with the id that the host saw, which is what cancelling at the
  // viewer takes.
  return json::object({{"consent", consent}, {"id", offer["id"]}});
}

void copy_file(platform::Seat& seat, const std::filesystem::path& file) {
  Bytes content((32 << 20) - 1000);
  // Random bytes cannot be compressed, so all 33,553,432 of them have to cross.
  fill_random(content);
  std::ofstream(file, std::ios::binary).write(as_text(content).data(), static_cast<std::streamsize>(content.size()));
  require(seat.clipboard().set_files({file}).has_value(), "The clipboard does not take a file");
}

/// Letters that no keyboard here has: each has to be put on a key first, which takes longest.
std::string foreign_text() {
  std::string text;
  for (int letter = 0; letter < 600; ++letter) {
    // Three bytes of UTF-8 for each letter, counting up from U+5000: letter 0 is E5 80 80, and
    // letter 599 is E5 89 97. All 600 differ, so no letter can use the key of another one in the
    // same text.
    text += {'\xe5', static_cast<char>(0x80 + letter / 64), static_cast<char>(0x80 + letter % 64)};
  }
  return text;
}

void print_picture(const std::string& when, const Watched& watched) {
  fmt::print("{:<36}{:>6.1f} /s {:>6.1f} ms\n", when, watched.pictures, Milliseconds(watched.delay).count());
}

}  // namespace

void measure_hands() {
  const test::OwnHome home;
  test::LocalServices services;
  MovingScreen screen;
  // The viewer has a screen of its own, and so a clipboard apart from that of the host's screen.
  const platform::VirtualServer viewer_screen;
  const auto seat = platform::x11_seat(viewer_screen.display());
  test::SignedInComputer host(home.folder() / "host", "Workshop", "pia@example.com", screen.display());
  test::SignedInComputer viewer(home.folder() / "viewer", "Laptop", "pia@example.com", viewer_screen.display());
  screen.move(Motion::time);
  const std::string session = begin_session(host, viewer);
  const KeyWindow window(screen.display());

  fmt::print("\n{:<36}{:>9} {:>9}\n", "a key on its way to the window", "median", "99%");
  screen.move(Motion::none);
  type("alone", viewer, session, window);
  screen.move(Motion::text);
  type("beside a scrolling picture", viewer, session, window);
  screen.move(Motion::none);

  const json::Value file = begin_file(host, viewer, home.folder());
  type("beside a file", viewer, session, window);
  const json::Value status = viewer.call("remote_file_status", json::object({{"consent", file["consent"]}}));
  tell(fmt::format("{} MB of it crossed meanwhile",
                   json::from_value<std::uint64_t>(status["outgoing"]["offset"]) / 1'000'000));
  // Ends the transfer before the next row, which would otherwise carry its load too.
  viewer.call("remote_file_cancel", file);

  int crossings = 0;
  // Asked before each key. The first call starts a crossing; later ones let typing go on while it
  // is busy, then finish it and start another if the two seconds are not over. When they are over,
  // a crossing under way is still completed, so `crossings` counts whole ones and `type` may run
  // longer.
  const auto cross_again = [&, is_early = for_a_while()] {
    if (crossings > 0 && viewer.is_busy()) return true;
    if (crossings > 0) viewer.finish();
    if (!is_early()) return false;
    copy_file(*seat, home.folder() / fmt::format("copied {}", ++crossings));
    viewer.begin_call("remote_clipboard", json::object({{"session", session}, {"push", true}}));
    return true;
  };
  type("beside a clipboard of 32 MB", viewer, session, window, cross_again);
  tell(fmt::format("{} clipboards crossed meanwhile", crossings));
  fmt::print("\n{:<36}{:>9} {:>9}\n", "a scrolling picture", "pictures", "delay");

  screen.move(Motion::text);
  // The first second of scrolling is watched but not counted, so the change of motion stays out of
  // the row.
  watch(viewer, session, 1s);
  print_picture("alone", watch(viewer, session, time_for_each));
  const json::Value text = json::object({{"kind", "text"}, {"text", foreign_text()}});
  viewer.begin_input(session, text);
  // Starts the same text again whenever the last one is through, so that typing goes on during the
  // whole watch. Each `begin_input` gets its `finish` before the next begins.
  print_picture("while somebody types", watch(viewer, session, time_for_each, [&] {
                  if (viewer.is_busy()) return;
                  viewer.finish();
                  viewer.begin_input(session, text);
                }));
  // The text that was running when the watch ended is still open and has to be finished before the
  // applications quit.
  viewer.finish();
  require(host.quit() && viewer.quit(), "An application did not end well");
}

}  // namespace zelto::screen_link
