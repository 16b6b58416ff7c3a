/*
 * Shows drawings and a pointer above the host's screen, from a thread that starts when there is
 * first something to show. The public methods alter the shared state under its mutex by way of
 * change, which wakes that thread. The thread copies what is wanted, lets go of the mutex and
 * brings the overlays up to date, so a slow screen does not hold up the callers. It paces itself
 * between pictures and sleeps without a limit while nothing is to be seen. The state has shared
 * ownership because the thread may outlive the object that started it.
 */
#include "features/drawings/screen_marks.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <system_error>
#include <utility>

#include "async/threads.hpp"
#include "features/drawings/marks.hpp"
#include "media/display_selection.hpp"
#include "media/input_desktop.hpp"
#include "platform/message.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using platform::Overlay;
using platform::Rectangle;

constexpr Duration between_looks = 1s;       // at displays, and at windows that came to the front
constexpr Duration between_pictures = 15ms;  // and at least as long as the last one took
constexpr Duration time_to_end = 2s;

// There is one pointer for all viewers, and the latest to point has it. Comparing whole pointers
// tells whether anything changed.
struct Pointer {
  Uuid viewer;
  std::string display;
  wire::drawing::Point place;
  bool operator==(const Pointer&) const = default;
};

/// What the screen is to show at a time.
struct Wanted {
  std::optional<DrawingBoard::Visibility> visibility;  // of the drawings
  std::vector<wire::drawing::Stroke> strokes;
  std::uint64_t version = 0;  // of the strokes
  std::string display;
  std::optional<Pointer> pointer;
};

}  // namespace

/// The overlays, for the thread that serves them.
class ScreenMarks::Screen {
public:
  explicit Screen(std::shared_ptr<platform::Seat> seat) : seat_(std::move(seat)) {}

  void show(const Wanted& wanted, Instant now) {
    // Comes first, because it may drop an overlay that the steps below then open again.
    if (now - last_look_ >= between_looks) look_after_overlays(now);
    if (!wanted.visibility) {
      drawings_ = {};
    } else if (last_failure_ != last_look_) {
      // A failure is tied to the look before it, so the next try and the next message wait for
      // another look. After a failure at the look of 10 s, nothing is tried again before 11 s.
      if (const char* const failure = show_drawings(wanted)) {
        drawings_ = {};
        last_failure_ = last_look_;
        platform::write_message(stderr, fmt::format("drawings overlay: {}", failure));
      }
    }
    // A pointer that fails is closed without a message and tried again at the next call.
    if (!wanted.pointer || !show_pointer(*wanted.pointer)) pointer_ = {};
  }

  Instant next_look() const { return last_look_ + between_looks; }

private:
  struct Shown {
    std::unique_ptr<Overlay> overlay;
    Rectangle area;
    // These defaults describe a fresh overlay: nothing drawn and fully visible. A board with
    // strokes has a version of at least 1, so a new overlay gets its picture.
    std::uint64_t version = 0;
    double visibility = 1;
  };

  /// Displays come and go, and so does the desktop that the person has before them.
  void look_after_overlays(Instant now) {
    last_look_ = now;
    // Displays may have moved or changed size, so their areas are looked up again when next
    // needed.
    areas_.clear();
    media::follow_input_desktop(seat_->desktops());
    // An overlay that cannot be raised is given up here and opened anew by the same call of show,
    // if it is still wanted.
    if (drawings_.overlay && !drawings_.overlay->raise()) drawings_ = {};
    if (pointer_.overlay && !pointer_.overlay->raise()) pointer_ = {};
  }

  const Rectangle& area_of(const std::string& display) {
    // Looked up once for each display between two looks. The reference stays valid until the next
    // look, as a map does not move its entries.
    const auto [known, is_new] = areas_.try_emplace(display);
    if (is_new) {
      const auto found = media::resolve_display_target(*seat_, display);
      // If the display is not found, the whole desktop serves instead. An empty rectangle remains
      // if that is unknown as well, and show_drawings refuses it.
      known->second = found ? found->area() : seat_->displays().virtual_bounds().value_or(Rectangle());
    }
    return known->second;
  }

  /// Gives the sentence for a failure.
  const char* show_drawings(const Wanted& wanted) {
    const Rectangle& area = area_of(wanted.display);
    if (area.width == 0 || area.height == 0) return "The shared display is not available";
    if (!drawings_.overlay || drawings_.area != area) {
      // The old overlay closes before the new one opens, and the reset makes the steps below set
      // its visibility and picture again.
      drawings_ = {};
      auto opened = seat_->open_overlay(area, "Zelto Remote drawings");
      if (!opened) return "Windows did not open the drawing overlay";
      drawings_ = {.overlay = std::move(*opened), .area = area};
    }
    bool is_done = true;
    // The new value is stored even if the call fails. That does no harm, since show then drops the
    // overlay with all that was noted about it.
    if (std::exchange(drawings_.visibility, wanted.visibility->part) != wanted.visibility->part) {
      is_done = drawings_.overlay->set_visibility(wanted.visibility->part).has_value();
    }
    if (std::exchange(drawings_.version, wanted.version) != wanted.version) {
      is_done &= drawings_.overlay->draw(marks_of(wanted.strokes, area.width, area.height)).has_value();
    }
    return is_done ? nullptr : "Windows did not open the drawing overlay";
  }

  bool show_pointer(const Pointer& pointer) {
    const Rectangle& area = area_of(pointer.display);
    const auto place = [](std::int32_t start, std::uint32_t size, std::uint16_t part) {
      // The product is formed in 64 bits, so it cannot overflow. On a display that starts at 1920
      // and is 1920 wide, 65535 gives 1920 + 1919 - 17 = 3822, which puts the middle of the
      // pointer on the last pixel.
      const std::uint64_t pixel = std::uint64_t{part} * (std::max(size, 1u) - 1) / 65535;
      return start + static_cast<std::int32_t>(pixel) - static_cast<std::int32_t>(pointer_size / 2);
    };
    const Rectangle wanted{place(area.left, area.width, pointer.place.x), place(area.top, area.height, pointer.place.y),
                           pointer_size, pointer_size};
    if (pointer_.overlay) {
      // The picture of the pointer stays the same, so an open overlay only has to move, and not
      // even that if the place is unchanged.
      if (std::exchange(pointer_.area, wanted) == wanted) return true;
      return pointer_.overlay->move(wanted.left, wanted.top).has_value();
    }
    auto opened = seat_->open_overlay(wanted, "Zelto Remote pointer");
    if (!opened) return false;
    pointer_ = {.overlay = std::move(*opened), .area = wanted};
    return pointer_.overlay->draw(pointer_marks()).has_value();
  }

  const std::shared_ptr<platform::Seat> seat_;
  std::map<std::string, Rectangle> areas_;  // since the last look
  Instant last_look_{};
  Instant last_failure_{};
  Shown drawings_;
  Shown pointer_;
};

struct ScreenMarks::State {
  explicit State(std::shared_ptr<platform::Seat> seat) : seat(std::move(seat)) {}

  void serve();
  void forget_gone_viewers();

  const std::shared_ptr<platform::Seat> seat;

  // Guards everything below it, and thread_ when change starts the thread.
  std::mutex mutex;
  // Signals both ways: news for the thread, and to the destructor that the thread has ended.
  std::condition_variable changed;
  DrawingBoard board;
  std::string display;
  std::optional<Pointer> pointer;
  std::map<Uuid, async::StopFlag> ends;  // of the sessions of viewers that lost a connection
  std::uint64_t changes = 0;             // of all that
  bool is_over = false;
  bool has_ended = false;  // the thread
};

ScreenMarks::ScreenMarks(std::shared_ptr<platform::Seat> seat) : state_(std::make_shared<State>(std::move(seat))) {}

/// A screen that hangs must not keep the application from quitting.
ScreenMarks::~ScreenMarks() {
  if (!thread_.joinable()) return;
  std::unique_lock lock(state_->mutex);
  state_->is_over = true;
  state_->changed.notify_all();
  // Waiting releases the mutex, which the thread needs to see is_over and to report its end.
  const bool ends = state_->changed.wait_for(lock, time_to_end, [&] { return state_->has_ended; });
  lock.unlock();
  // A detached thread goes on with its own share of the state and does not touch this object.
  ends ? thread_.join() : thread_.detach();
}

template <class Change>
void ScreenMarks::change(Change change) {
  // The given function runs under the mutex and says whether anything is different. It must not
  // call change again, as the mutex cannot be locked twice.
  State& state = *state_;
  const std::lock_guard lock(state.mutex);
  if (!change(state)) return;
  ++state.changes;
  state.changed.notify_all();
  // Without anything to show no thread is started, but the change stays in the state for a later
  // one.
  if (thread_.joinable() || (state.board.is_empty() && !state.pointer)) return;
  try {
    thread_ = std::thread([state = state_] { state->serve(); });
  } catch (const std::system_error&) {
    // The next change tries it again.
  }
}

void ScreenMarks::select_display(const std::string& display) {
  // The old value is compared with the new one that has just replaced it, so choosing the same
  // display again wakes nobody.
  change([&](State& state) { return std::exchange(state.display, display) != display; });
}

void ScreenMarks::draw(const Uuid& viewer, const wire::drawing::Message& message) {
  change([&](State& state) { return state.board.apply(viewer, message, SteadyClock::now()); });
}

void ScreenMarks::point(const Uuid& viewer, const std::string& display, std::optional<wire::drawing::Point> place) {
  change([&](State& state) {
    // Without a place, a viewer can take away its own pointer but not that of another.
    if (!place && (!state.pointer || state.pointer->viewer != viewer)) return false;
    auto wanted = place ? std::optional(Pointer{viewer, display, *place}) : std::nullopt;
    return std::exchange(state.pointer, wanted) != wanted;
  });
}

void ScreenMarks::forget_at_end(const Uuid& viewer, const async::StopFlag& ended) {
  change([&](State& state) {
    // With nothing on the screen there is nothing to remove later, so the flag need not be kept.
    if (state.board.is_empty() && !state.pointer) return false;
    // A later connection of the same viewer replaces the flag of an earlier one.
    state.ends.insert_or_assign(viewer, ended);
    return true;
  });
}

void ScreenMarks::clear() {
  change([](State& state) {
    const bool had_pointer = std::exchange(state.pointer, std::nullopt).has_value();
    // The board is cleared on the left of the "or", so that it happens even if there was a
    // pointer.
    return state.board.clear() || had_pointer;
  });
}

void ScreenMarks::clear_at_end_of(const host::HostActions& actions) {
  // The action shares ownership, so this object stays alive for as long as the action is kept.
  std::call_once(end_is_known_, [&] { actions.undo_at_end([self = shared_from_this()] { self->clear(); }); });
}

void ScreenMarks::State::forget_gone_viewers() {
  std::erase_if(ends, [this](const auto& end) {
    const auto& [viewer, ended] = end;
    // Nothing wakes the thread when a flag is raised. While something is shown it looks at the
    // flags again at least about once a second, with the looks at the displays.
    if (!ended.is_raised()) return false;
    board.forget(viewer);
    if (pointer && pointer->viewer == viewer) pointer.reset();
    return true;
  });
}

void ScreenMarks::State::serve() {
  async::name_this_thread("zelto-remote-drawings");
  async::leave_signals_to_application();
  {
    // The inner block closes the overlays before has_ended is set, so the destructor does not take
    // the thread for finished while they are still open.
    Screen screen(seat);
    Wanted wanted;
    std::unique_lock lock(mutex);
    while (!is_over) {
      const Instant start = SteadyClock::now();
      // Noted before the state is copied. A change that arrives while the screen is being updated
      // makes has_news true at once, and so is not missed.
      const std::uint64_t seen = changes;
      const auto has_news = [&] { return is_over || changes != seen; };
      forget_gone_viewers();
      // This may clear a board that has faded away, so the version is read after it.
      wanted.visibility = board.visibility(start);
      // The strokes are copied only when the version differs from that of the last round.
      if (std::exchange(wanted.version, board.version()) != board.version()) wanted.strokes = board.strokes();
      wanted.display = display;
      wanted.pointer = pointer;
      lock.unlock();
      screen.show(wanted, start);
      lock.lock();
      // If the last picture took 40 ms, the pause is 40 ms, too. Changes do not shorten it, so
      // several of them go into one picture.
      const Duration pause = std::max<Duration>(between_pictures, SteadyClock::now() - start);
      changed.wait_for(lock, pause, [this] { return is_over; });
      if (!wanted.visibility && !wanted.pointer) {
        changed.wait(lock, has_news);
      } else {
        // A pointer alone does not fade, so then only the next look limits the wait.
        const Instant fades = wanted.visibility ? wanted.visibility->until : Instant::max();
        changed.wait_until(lock, std::min(fades, screen.next_look()), has_news);
      }
    }
  }
  // The lock of the loop went with the block above, so the mutex is taken again to report the end.
  const std::lock_guard lock(mutex);
  has_ended = true;
  changed.notify_all();
}

}  // namespace zelto::features
