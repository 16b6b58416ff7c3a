// Looks at the desktop of DISPLAY the way a host does, and touches it the way a viewer does.
#include <fmt/format.h>

#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <future>
#include <optional>
#include <span>
#include <string_view>
#include <thread>

#include "base/error.hpp"
#include "features/drawings/screen_marks.hpp"
#include "host/host_actions.hpp"
#include "host/input/os_input_injector.hpp"
#include "media/capture_worker.hpp"
#include "media/display_selection.hpp"
#include "media/encoder.hpp"
#include "media/png.hpp"
#include "platform/linux/x11_seat.hpp"

namespace {

using namespace zelto;
using namespace std::chrono_literals;

// Carries out one command on the desktop. `run` picks it by name and number of arguments and hands
// it the seat, through which the screen is captured, input is injected or marks are drawn. `save`
// and `record` read frames from a capture worker and finish by themselves, as `type` and `click`
// do after their input. The commands that leave something on the screen or hold something back end
// in `go_on_until_ended`, which keeps their objects alive until the process is stopped. Failures
// are thrown as `EngineError` for `main` to print.
constexpr std::string_view usage =
    "screen_probe list                     the displays with their ids\n"
    "screen_probe save FILE.png [ID]       a picture of one display, or of all: dxgi-all\n"
    "screen_probe record FILE.h264 SECONDS [ID [DISPLAY]]\n"
    "                                      the live screen as a video; the person goes to the other server half-way\n"
    "screen_probe type TEXT                types into the window that has the focus\n"
    "screen_probe click ID X Y [BUTTON]    presses a button, at pixels of that display\n"
    "screen_probe draw [ID]                a line, a highlight and an arrow on one display, until they fade away\n"
    "screen_probe point ID X Y             a technician's pointer, at pixels of that display, as long as this runs\n"
    "screen_probe cover                    hides the screen from whoever sits there, as long as this runs\n"
    "screen_probe block                    keeps their keyboard and mouse out, as long as this runs\n";

// The id at the start of each line is what the other commands take as ID.
void list(platform::Seat& seat) {
  for (const media::DisplayInfo& display : media::list_capture_displays(seat, true)) {
    fmt::print("{}  {}x{} at {},{}\n", media::display_selection_id(display), display.width, display.height,
               display.left, display.top);
  }
}

void save(const std::shared_ptr<platform::Seat>& seat, const char* file, std::string_view display) {
  media::CaptureWorker worker = media::resolve_display_selection_for_host(seat, display);
  // Sequence 0 means that no frame has been seen yet, so the first one will do. Without any within
  // five seconds, the result is an error.
  const auto picture = worker.slot()->wait_for_captured_frame(0, 5s);
  // Stops the capture before the result is looked at, so that it ends on failure too.
  worker.stop_capture_worker();
  if (!picture) throw EngineError(media::capture_error_text(picture.error()));
  const SecretBytes png = media::png_of(*picture->frame);
  std::ofstream out(file, std::ios::binary);
  out.write(as_text(png).data(), static_cast<std::streamsize>(png.size()));
  // Also catches a file that could not be opened: the stream then stays in its failed state
  // through the write and the flush.
  if (!out.flush()) throw EngineError("The file cannot be written");
}

/// Displays change their size; the video then goes on with a new encoder.
void record(const std::shared_ptr<platform::Seat>& seat, const char* file, int seconds, std::string_view display) {
  media::CaptureWorker worker = media::resolve_display_selection_for_host(seat, display);
  std::ofstream out(file, std::ios::binary);
  // Empty until the first frame, because the encoder needs a size to be opened with.
  std::optional<media::H264Encoder> encoder;
  // Outlives a turn of the loop: when no new frame comes in time, the last one is encoded again,
  // so a still screen still fills the video.
  media::SharedFrame frame;
  std::uint64_t seen = 0;
  std::uint64_t width = 0;
  std::uint64_t height = 0;
  std::size_t pictures = 0;
  const Instant start = SteadyClock::now();
  while (SteadyClock::now() < start + std::chrono::seconds(seconds)) {
    // Waits for a frame after `seen`. The short limit also lets the loop notice the end of the
    // recording while nothing on the screen changes.
    const auto captured = worker.slot()->wait_for_captured_frame(seen, 100ms);
    if (captured) {
      seen = captured->sequence;
      frame = captured->frame;
    } else if (captured.error().kind != media::CaptureError::Kind::timed_out) {
      // A timeout only means that nothing is new; any other error ends the recording.
      throw EngineError(media::capture_error_text(captured.error()));
    }
    // Nothing has been captured so far, so there is nothing to repeat either.
    if (!frame) continue;
    // True for the first frame and after each change of size. The output of the new encoder
    // follows that of the old one in the same file.
    if (!encoder || frame->width != width || frame->height != height) {
      width = frame->width;
      height = frame->height;
      auto opened = media::open_h264_encoder({width, height, 60, 8'000'000});
      if (!opened) throw EngineError(std::string(media::encoder_error_text(opened.error())));
      encoder.emplace(std::move(*opened));
    }
    // Counted from the start of the recording and not from the opening of the encoder, so time
    // runs on when the encoder is replaced.
    const auto now = std::chrono::duration_cast<std::chrono::microseconds>(SteadyClock::now() - start);
    const auto unit =
        encoder->encode_bgra_frame(frame, static_cast<std::uint64_t>(now.count()), media::PictureKind::usual);
    if (!unit) throw EngineError(std::string(media::encoder_error_text(unit.error())));
    // The encoder can take a frame without giving a unit back; such a turn is neither written nor
    // counted.
    if (!*unit) continue;
    // Annex B units carry their own start codes, so they can simply be written one behind the
    // other.
    out.write(as_text((*unit)->annexb).data(), static_cast<std::streamsize>((*unit)->annexb.size()));
    ++pictures;
  }
  if (!out.flush()) throw EngineError("The file cannot be written");
  // Repeated frames count as pictures too. If no frame came at all, the size is 0x0.
  fmt::print("{} pictures, last {}x{}\n", pictures, width, height);
}

/// As when somebody signs in at another X server of this computer.
std::shared_ptr<platform::Seat> seat_of_a_person_who_leaves(std::string other, Duration after) {
  const char* const variable = std::getenv("DISPLAY");
  const std::string own = variable != nullptr ? variable : "";
  // The seat keeps this function and calls it later, so it holds copies of both names. It answers
  // with the own display until `leaves` and with the other one from then on; that time counts from
  // here, shortly before `record` starts its clock.
  return platform::x11_seat(own, [=, leaves = SteadyClock::now() + after] {
    return platform::Result<std::string>(SteadyClock::now() < leaves ? own : other);
  });
}

std::unique_ptr<host::OsInputInjector> hands(std::shared_ptr<platform::Seat> seat, std::string_view display) {
  // Nobody else holds this flag, so it stays false, just as the function beside it goes on
  // answering true.
  const auto never = std::make_shared<std::atomic<bool>>(false);
  return host::build_os_input_injector(std::move(seat), {std::string(display)}, {never, [] { return true; }});
}

// Turns a refused event into an exception, so that a command stops at the first one that fails.
void inject(host::OsInputInjector& injector, const wire::Input& event) {
  const auto done = injector.inject(event);
  if (!done) throw EngineError(host::os_input_error_text(done.error()));
}

int number(std::string_view text) {
  int value = 0;
  // Reads plain decimal digits. The end is compared as well, since `12px` would otherwise pass as
  // 12; an empty text, a number too large for an `int` and a negative one are refused too.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size() || value < 0) throw EngineError("A number is expected");
  return value;
}

/// As a viewer names a pixel of that display.
wire::drawing::Point place_of(platform::Seat& seat, std::string_view display, int x, int y) {
  const media::DisplayInfo info = media::resolve_display_selection(seat, display);
  // Rounded up, since the host rounds down when it looks for the pixel.
  const auto position = [](std::int64_t pixel, std::int64_t size) {
    // Pixel 100 of 1920 gives (6553500 + 1918) / 1919 = 3416, and 3416 * 1919 / 65535 rounded down
    // is 100 again. Rounded down here, it would be 3415 and come back as 99. A pixel beyond the
    // edge counts as the last one, which gives 65535. The size has to be at least 2, because of
    // the divisor.
    return static_cast<std::uint16_t>((std::min(pixel, size - 1) * 65535 + size - 2) / (size - 1));
  };
  return {position(x, info.width), position(y, info.height)};
}

void click(const std::shared_ptr<platform::Seat>& seat, std::string_view display, int x, int y, int button) {
  const auto place = place_of(*seat, display, x, y);
  const auto injector = hands(seat, display);
  // The pointer has to be there before the button goes down. Display 0 is the one that the
  // injector was built with.
  inject(*injector, wire::input::Pointer{0, place.x, place.y});
  // Down, then up: without the second event the button would stay held.
  for (const bool down : {true, false})
    inject(*injector, wire::input::ButtonClick{static_cast<std::uint8_t>(button), down, 1});
}

[[noreturn]] void go_on_until_ended() {
  fmt::print("on\n");
  // Into a pipe the output is buffered, and this function never returns to flush it; whoever waits
  // for the word would not see it.
  std::fflush(stdout);
  while (true) std::this_thread::sleep_for(std::chrono::years(1));
}

void draw(const std::shared_ptr<platform::Seat>& seat, const std::string& display) {
  using wire::drawing::Stroke, wire::drawing::Tool;
  features::ScreenMarks marks(seat);
  marks.select_display(display);
  Stroke wave{.id = 1, .tool = Tool::pen, .color = 0, .width = 2, .points = {}, .done = true};
  for (int i = 0; i < 64; ++i) {
    // Coordinates go from 0 to 65535 across the display, whatever its size in pixels. The wave
    // stays between 10000 and 22000 in height, and its last point is at 6000 + 800 * 63 = 56400.
    const double height = 16000 + 6000 * std::sin(i / 5.0);
    wave.points.push_back({static_cast<std::uint16_t>(6000 + 800 * i), static_cast<std::uint16_t>(height)});
  }
  // The values follow the order of the members named in `wave`: id, tool, color, width, points,
  // done.
  const Stroke highlight{2, Tool::highlighter, 1, 4, {{6000, 33000}, {56000, 33000}}, true};
  const Stroke arrow{3, Tool::arrow, 3, 3, {{6000, 60000}, {50000, 42000}}, true};
  for (const Stroke& stroke : {wave, highlight, arrow}) marks.draw({}, stroke);
  go_on_until_ended();
}

void point(const std::shared_ptr<platform::Seat>& seat, const std::string& display, int x, int y) {
  features::ScreenMarks marks(seat);
  // The display is named in the call itself, so none is selected beforehand as in `draw`.
  marks.point({}, display, place_of(*seat, display, x, y));
  go_on_until_ended();
}

/// What a technician does by an action, until somebody ends this program.
void protect(const std::shared_ptr<platform::Seat>& seat, const char* action) {
  // The `HostActions` object is gone after this line; `control` is what remains, and as a local it
  // lasts as long as the program waits below.
  const host::HostControl control = host::HostActions(seat, {}).begin_control();
  // Carries the answer from the callback to this function, whichever thread the callback runs on.
  // It can be set only once.
  std::promise<host::HostActionResult> told;
  control.run_host_action(action, [&](const host::HostActionResult& result) { told.set_value(result); });
  // Blocks until the callback has run, which also keeps `told` alive for it. The program reports
  // that it is on only after the action has succeeded.
  if (const auto result = told.get_future().get(); !result) throw result.error();
  go_on_until_ended();
}

// Takes the arguments without the name of the program. False means that no command fits the name
// and the number of arguments, and `main` then prints the usage.
bool run(std::span<char*> arguments) {
  const auto seat = platform::this_seat();
  const std::string_view command = arguments.empty() ? "" : arguments[0];
  const std::size_t count = arguments.size();
  if (command == "list" && count == 1) {
    list(*seat);
  } else if (command == "save" && (count == 2 || count == 3)) {
    save(seat, arguments[1], count == 3 ? arguments[2] : "");
  } else if (command == "record" && count >= 3 && count <= 5) {
    const int seconds = number(arguments[2]);
    // Half of the seconds, in milliseconds: 5 seconds give 2500, where whole seconds would lose
    // the half.
    const auto half = std::chrono::milliseconds(500 * seconds);
    record(count == 5 ? seat_of_a_person_who_leaves(arguments[4], half) : seat, arguments[1], seconds,
           count >= 4 ? arguments[3] : "");
  } else if (command == "type" && count == 2) {
    // Text goes to the window with the focus, so no display is named.
    inject(*hands(seat, ""), wire::input::Text{SecretText(arguments[1])});
  } else if (command == "click" && (count == 4 || count == 5)) {
    click(seat, arguments[1], number(arguments[2]), number(arguments[3]), count == 5 ? number(arguments[4]) : 1);
  } else if (command == "draw" && count <= 2) {
    draw(seat, count == 2 ? arguments[1] : "");
  } else if (command == "point" && count == 4) {
    point(seat, arguments[1], number(arguments[2]), number(arguments[3]));
  } else if (command == "cover" && count == 1) {
    protect(seat, "privacy");
  } else if (command == "block" && count == 1) {
    protect(seat, "block");
  } else {
    return false;
  }
  return true;
}

}  // namespace

// Returns 1 both for wrong usage and for a command that failed. The commands that wait do not come
// back here unless they fail before.
int main(int count, char** values) {
  try {
    if (run(std::span(values, static_cast<std::size_t>(count)).subspan(1))) return 0;
    fmt::print(stderr, "{}", usage);
  } catch (const zelto::EngineError& error) {
    fmt::print(stderr, "{}\n", error.what());
  }
  return 1;
}
