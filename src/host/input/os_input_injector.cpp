/*
 * Turns a viewer's events into calls on the system's input sink. `reach` sets which displays the
 * positions refer to; `inject` asks for permission, checks the event and hands it to the
 * `carry_out` for its type. Results of the sink become errors with a text for the viewer. The
 * outcome of the last pointer move is kept, because a button press depends on it. Holding and
 * repeating are not tracked here: each event is carried out as it comes.
 */
#include "host/input/os_input_injector.hpp"

#include <fmt/format.h>

#include <concepts>
#include <cstdlib>
#include <optional>
#include <utility>

#include "base/error.hpp"
#include "host/input/key_map.hpp"
#include "media/display_selection.hpp"
#include "media/input_desktop.hpp"

namespace zelto::host {
namespace {

namespace input = wire::input;

constexpr std::int64_t largest_position = 65535;

// Without a destructor at exit, these stay usable for threads that are still running then.
[[clang::no_destroy]] const OsInputError unsupported{OsInputError::Kind::unsupported};
[[clang::no_destroy]] const OsInputError stopped = OsInputError::failed("Input session stopped");

// The number of events serves the message alone: a refused key reads "0/1", refused text "0/2".
InputResult taken_or_refused(bool taken, int events = 1) {
  if (taken) return {};
  return tl::unexpected(OsInputError::failed(
      fmt::format("Windows submitted 0/{} events; host security may require local approval", events)));
}

/// From a position on a display to one across the whole desktop; nothing when the display lies outside of it.
std::optional<std::uint16_t> desktop_position(std::uint16_t position, std::int64_t start, std::int64_t size,
                                              std::int64_t desktop_start, std::int64_t desktop_size) {
  // On a display 1920 wide that starts at 1920 in a desktop 3840 wide, position 0 is pixel 0 and
  // gives 1920 * 65535 / 3839 = 32776; position 65535 is pixel 1919 and gives 65535. The
  // arithmetic is in 64 bits, so the products fit. The desktop must be at least 2 wide, or this
  // divides by zero.
  const std::int64_t pixel = position * (size - 1) / largest_position;
  const std::int64_t result = (start + pixel - desktop_start) * largest_position / (desktop_size - 1);
  // A point before the start of the desktop has a negative result, which the cast to 16 bits would
  // wrap to a valid-looking position.
  if (start + pixel < desktop_start || result > largest_position) return std::nullopt;
  return static_cast<std::uint16_t>(result);
}

}  // namespace

bool is_release(const wire::Input& event) {
  return std::visit(
      []<class Event>(const Event& specific) {
        // Goes by the member `down`, so keys, buttons and clicks are releases when it is false. Of
        // the events without it, only `ReleaseAll` counts; text, for one, does not.
        if constexpr (requires { specific.down; }) return !specific.down;
        return std::same_as<Event, input::ReleaseAll>;
      },
      event);
}

// The sink is opened from `seat_`, which therefore has to be declared before `sink_`.
OsInputInjector::OsInputInjector(std::shared_ptr<platform::Seat> seat, Permission permission)
    : seat_(std::move(seat)), sink_(seat_->open_input()), permission_(std::move(permission)) {}

void OsInputInjector::reach(const std::vector<std::string>& display_ids) {
  // An unchanged list costs nothing, so this can be called before each event. The displays are not
  // looked up again then.
  if (display_ids == display_ids_) return;
  std::vector<media::DisplayInfo> displays;
  // A single id is resolved against the system now, which can throw. Several ids are only read,
  // and `point_at` matches them with the present displays later; an unreadable one becomes an
  // empty entry, so that the indexes of the others do not shift.
  if (display_ids.size() == 1) {
    displays.push_back(media::resolve_display_selection(*seat_, display_ids.front()));
    const bool is_tiny = displays.front().width < 2 || displays.front().height < 2;
    if (is_tiny) throw EngineError(os_input_error_text(unsupported));
  } else {
    for (const std::string& id : display_ids)
      displays.push_back(media::read_display_id(id).value_or(media::DisplayInfo()));
  }
  // Stored after the lookups, so a failed call leaves the former displays in use.
  display_ids_ = display_ids;
  displays_ = std::move(displays);
}

InputResult OsInputInjector::inject(const wire::Input& event) {
  if (media::sign_in_host_mode()) media::follow_input_desktop(seat_->desktops());
  // Releases skip both questions, so that keys can still be let go after permission is withdrawn
  // or the session is stopping.
  if (!is_release(event)) {
    if (!permission_.permit()) return tl::unexpected(OsInputError{OsInputError::Kind::permission_required});
    if (*permission_.stopping) return tl::unexpected(stopped);
  }
  if (wire::input_event_is_invalid(event)) return tl::unexpected(unsupported);
  return std::visit([this](const auto& specific) { return carry_out(specific); }, event);
}

InputResult OsInputInjector::carry_out(const input::Pointer& position) {
  // Remembered for the button presses that follow.
  return pointed_ = point_at(position);
}

InputResult OsInputInjector::point_at(const input::Pointer& position) {
  if (position.display >= displays_.size()) return tl::unexpected(unsupported);
  media::follow_input_desktop(seat_->desktops());
  // Read again for each move, so a display that has changed its place is hit where it is now.
  const auto displays = media::list_displays(seat_->displays());
  if (!displays) return tl::unexpected(OsInputError::failed(media::capture_error_text(displays.error())));
  const auto display = media::current_display(*displays, displays_[position.display]);
  if (!display) {
    return tl::unexpected(OsInputError::failed("Input display changed; reconnect to select displays again"));
  }
  const auto desktop = seat_->displays().virtual_bounds();
  // `desktop_position` divides by the size less one, so a width or height of 1 must not get there.
  if (!desktop || desktop->width < 2 || desktop->height < 2) {
    return tl::unexpected(OsInputError::failed("Virtual desktop dimensions are unavailable"));
  }
  const auto x = desktop_position(position.x, display->left, display->width, desktop->left, desktop->width);
  const auto y = desktop_position(position.y, display->top, display->height, desktop->top, desktop->height);
  if (!x || !y) {
    return tl::unexpected(OsInputError::failed("Selected display is outside the current virtual desktop"));
  }
  return taken_or_refused(sink_->move_pointer(*x, *y));
}

InputResult OsInputInjector::carry_out(const input::Button& button) {
  constexpr std::array buttons = {platform::MouseButton::left, platform::MouseButton::middle,
                                  platform::MouseButton::right, platform::MouseButton::back,
                                  platform::MouseButton::forward};
  // After a refused move, a press would land wherever the pointer still stands, so it fails with
  // the error of that move. A release goes through. Before the first move, `pointed_` is a success
  // and presses pass.
  if (button.down && !pointed_) return pointed_;
  media::follow_input_desktop(seat_->desktops());
  // Buttons count from 1 to 5: 1 is left, 4 is back. Other numbers would index outside the array,
  // so an event has to pass the check in `inject` first.
  return taken_or_refused(sink_->send_button(buttons[button.button - 1], button.down));
}

InputResult OsInputInjector::carry_out(const input::ButtonClick& click) {
  return carry_out(input::Button{click.button, click.down});
}

InputResult OsInputInjector::carry_out(const input::Wheel& wheel) {
  const auto turn = [this](platform::WheelAxis axis, int value) {
    if (value == 0) return true;
    media::follow_input_desktop(seat_->desktops());
    // Values below 120 either way are taken as whole notches of 120: 1 becomes 120 and -3 becomes
    // -360, while 240 goes on unchanged.
    return sink_->turn_wheel(axis, std::abs(value) < 120 ? value * 120 : value);
  };
  // The vertical turn goes first, and if it is refused the horizontal one is not tried. An axis at
  // 0 counts as done without a call to the system.
  return taken_or_refused(turn(platform::WheelAxis::vertical, wheel.vertical) &&
                          turn(platform::WheelAxis::horizontal, wheel.horizontal));
}

InputResult OsInputInjector::carry_out(const input::Key& key) {
  media::follow_input_desktop(seat_->desktops());
  const auto place = key_of_usage(key.usage, *sink_);
  // Usages without a place on this keyboard, such as 3, end here for presses and releases alike.
  if (!place) return tl::unexpected(unsupported);
  return taken_or_refused(sink_->send_key(*place, key.down));
}

InputResult OsInputInjector::carry_out(const input::Text& typed) {
  media::follow_input_desktop(seat_->desktops());
  // The sink gets a way to ask whether to go on, so a stop can also take effect after typing has
  // begun.
  const auto result = sink_->type_text(typed.text, [this] { return !*permission_.stopping; });
  if (result == platform::InputSink::Typed::stopped) return tl::unexpected(stopped);
  return taken_or_refused(result == platform::InputSink::Typed::all, 2);
}

std::unique_ptr<OsInputInjector> build_os_input_injector(std::shared_ptr<platform::Seat> seat,
                                                         const std::vector<std::string>& display_ids,
                                                         OsInputInjector::Permission permission) {
  auto injector = std::make_unique<OsInputInjector>(std::move(seat), std::move(permission));
  // An `EngineError` from here leaves the caller without an injector, so one that is returned has
  // its displays set.
  injector->reach(display_ids);
  return injector;
}

}  // namespace zelto::host
