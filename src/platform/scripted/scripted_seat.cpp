/*
 * Answers the calls of a seat from one shared script. Calls that do something to the seat add a
 * line to the log and then give back the prepared result or failure, all inside `with_script` and
 * so under the seat's mutex. Streams, regions, sinks and protections hold a shared pointer to the
 * seat, which keeps the script alive for as long as they are. They get it from `shared_from_this`,
 * so the seat itself has to be owned by a shared pointer before anything is opened.
 */
#include "platform/scripted/scripted_seat.hpp"

#include <fmt/format.h>

#include <thread>

#include "base/text.hpp"

namespace zelto::platform {

class ScriptedSeat::Stream : public ScreenStream {
public:
  explicit Stream(std::shared_ptr<ScriptedSeat> seat) : seat_(std::move(seat)) {}

  Result<ScreenPicture> next_picture(Duration limit) override {
    // There are three outcomes: an empty optional when the script has run out, a Result with an
    // error when the script holds a failure, and a Result with a picture.
    auto next = seat_->with_script([&](Script& script) -> std::optional<Result<Picture>> {
      script.log.push_back(fmt::format("next picture within {} ms", limit / std::chrono::milliseconds(1)));
      if (script.pictures.empty()) return std::nullopt;
      auto picture = std::move(script.pictures.front());
      script.pictures.pop_front();
      return picture;
    });
    if (!next) {
      // This sleeps after the mutex is free again, and for 1 ms at most: a caller that asks in a
      // loop does not spin, and need not wait out a long limit.
      std::this_thread::sleep_for(std::min<Duration>(limit, std::chrono::milliseconds(1)));
      return tl::unexpected(Failure::timed_out());
    }
    if (!*next) return tl::unexpected(next->error());
    // The stream keeps the picture until the next one replaces it; `release_picture` notes the
    // call and drops nothing.
    shown_ = std::move(**next);
    // A pitch of 0 becomes four bytes for each pixel, so a packed picture 100 wide gets 400.
    return ScreenPicture{.memory = shown_.memory,
                         .width = shown_.width,
                         .height = shown_.height,
                         .pitch = shown_.pitch != 0 ? shown_.pitch : std::size_t{4} * shown_.width,
                         .is_bgra = shown_.is_bgra,
                         .hides_protected = shown_.hides_protected,
                         .rotation = shown_.rotation};
  }

  Result<void> release_picture() override {
    seat_->with_script([](Script& script) { script.log.emplace_back("release picture"); });
    return {};
  }

private:
  std::shared_ptr<ScriptedSeat> seat_;
  Picture shown_;
};

class ScriptedSeat::Region : public ScreenRegion {
public:
  explicit Region(std::shared_ptr<ScriptedSeat> seat) : seat_(std::move(seat)) {}

  Result<bool> wait_for_change(Duration limit) override {
    seat_->with_script(
        [&](Script& script) { script.log.push_back(fmt::format("wait {} ms", limit / std::chrono::milliseconds(1))); });
    return true;
  }

  Result<std::span<const std::uint8_t>> grab_region() override {
    auto grabbed = seat_->with_script([](Script& script) {
      script.log.emplace_back("grab region");
      // The hook runs before the region is read, so what it changes there is what this grab
      // returns. It runs under the mutex and has to work on the script it is given: calling the
      // seat from it would lock the mutex twice.
      if (script.during_grab) script.during_grab(script);
      return script.region;
    });
    if (!grabbed) return tl::unexpected(grabbed.error());
    // The span points into this copy and holds until the next grab or the end of the region
    // object. The script keeps its own, so the same region can be grabbed again.
    memory_ = std::move(*grabbed);
    return std::span<const std::uint8_t>(memory_);
  }

private:
  std::shared_ptr<ScriptedSeat> seat_;
  Bytes memory_;
};

class ScriptedSeat::Sink : public InputSink {
public:
  explicit Sink(std::shared_ptr<ScriptedSeat> seat) : seat_(std::move(seat)) {}

  bool send_key(KeyPlace key, bool down) override {
    // Without a scan code the key is noted by its virtual key. Scan code 30 going down gives "scan
    // 30 down", or "extended 30 down" if the key is extended.
    const char* const kind = key.scan == 0 ? "virtual" : key.is_extended ? "extended" : "scan";
    return note(fmt::format("{} {} {}", kind, key.scan == 0 ? key.virtual_key : key.scan, down ? "down" : "up"));
  }
  KeyPlace place_of_virtual_key(std::uint8_t virtual_key) override {
    // A key's place has the virtual key's own number as its scan code, so virtual key 65 is later
    // noted as "scan 65". The one missing key gets an empty place.
    const bool is_missing =
        seat_->with_script([&](Script& script) { return script.missing_virtual_key == virtual_key; });
    return is_missing ? KeyPlace{} : KeyPlace{.scan = virtual_key};
  }
  bool move_pointer(std::uint16_t x, std::uint16_t y) override { return note(fmt::format("move {},{}", x, y)); }
  bool send_button(MouseButton button, bool down) override {
    return note(fmt::format("button {} {}", static_cast<int>(button), down ? "down" : "up"));
  }
  bool turn_wheel(WheelAxis axis, int amount) override {
    return note(fmt::format("wheel {} {}", axis == WheelAxis::vertical ? "vertical" : "horizontal", amount));
  }
  Typed type_text(std::string_view text, const std::function<bool()>& may_go_on) override {
    while (!text.empty()) {
      // The question comes before each character, so a stop leaves the earlier ones in the log and
      // nothing of the next. Empty text is done without asking. The loop relies on
      // `take_character` shortening `text`.
      if (!may_go_on()) return Typed::stopped;
      std::string character;
      append_character(character, take_character(text));
      if (!note("type " + character)) return Typed::refused;
    }
    return Typed::all;
  }

private:
  bool note(std::string event) {
    return seat_->with_script([&](Script& script) {
      // A refused event is noted too, with "refused " before it. The switch is read under the same
      // lock for the note and for the answer, so the two agree.
      script.log.push_back(script.takes_input ? std::move(event) : "refused " + event);
      return script.takes_input;
    });
  }

  std::shared_ptr<ScriptedSeat> seat_;
};

std::unique_ptr<InputSink> ScriptedSeat::open_input() {
  return std::make_unique<Sink>(shared_from_this());
}

Result<std::string> ScriptedSeat::input_desktop() {
  return with_script([](Script& script) { return script.input_desktop; });
}

std::string ScriptedSeat::thread_desktop() {
  return with_script([](Script& script) { return script.thread_desktop; });
}

Result<void> ScriptedSeat::move_thread(const std::string& desktop) {
  return with_script([&](Script& script) -> Result<void> {
    script.log.push_back("move to " + desktop);
    // The attempt is already in the log when it fails, and the thread's desktop then stays as it
    // was.
    if (script.move_failure) return tl::unexpected(*script.move_failure);
    script.thread_desktop = desktop;
    return {};
  });
}

bool ScriptedSeat::is_interactive() {
  return with_script([](Script& script) { return script.is_interactive; });
}

Result<std::vector<DisplayOutput>> ScriptedSeat::outputs() {
  return with_script([](Script& script) { return script.outputs; });
}

Result<Rectangle> ScriptedSeat::virtual_bounds() {
  return with_script([](Script& script) { return script.bounds; });
}

Result<PointerShape> ScriptedSeat::pointer_shape() {
  return with_script([](Script& script) { return script.pointer; });
}

Result<std::unique_ptr<ScreenStream>> ScriptedSeat::open_stream(const DisplayOutput& output) {
  const auto failure = with_script([&](Script& script) {
    // The output is only noted. All streams take their pictures from the one queue in the script,
    // whichever output they were opened for.
    script.log.push_back("open stream of " + output.name);
    return script.stream_failure;
  });
  if (failure) return tl::unexpected(*failure);
  return std::make_unique<Stream>(shared_from_this());
}

Result<std::unique_ptr<ScreenRegion>> ScriptedSeat::open_region(const Rectangle& area) {
  const auto failure = with_script([&](Script& script) {
    script.log.push_back(fmt::format("open region {},{} {}x{}", area.left, area.top, area.width, area.height));
    return script.region_failure;
  });
  if (failure) return tl::unexpected(*failure);
  return std::make_unique<Region>(shared_from_this());
}

Result<void> ScriptedSeat::set_text(SecretText text) {
  return with_script([&](Script& script) -> Result<void> {
    script.log.push_back("copy " + std::string(text.view()));
    if (script.clipboard_failure) return tl::unexpected(*script.clipboard_failure);
    return {};
  });
}

class ScriptedSeat::NotedProtection : public Protection {
public:
  // The refusal is settled before an object exists, so a "refused" is not followed by an "off",
  // while each "on" gets its "off" when the protection is destroyed.
  static Result<std::unique_ptr<Protection>> begin(std::shared_ptr<ScriptedSeat> seat, std::string name) {
    const auto failure = seat->with_script([&](Script& script) {
      script.log.push_back(name + (script.protection_failure ? " refused" : " on"));
      return script.protection_failure;
    });
    if (failure) return tl::unexpected(*failure);
    return std::make_unique<NotedProtection>(std::move(seat), std::move(name));
  }

  // It is public because `std::make_unique` has to reach it; callers go through `begin`, which
  // writes the "on".
  NotedProtection(std::shared_ptr<ScriptedSeat> seat, std::string name)
      : seat_(std::move(seat)), name_(std::move(name)) {}
  ~NotedProtection() override {
    // This locks the mutex, so a protection must not be destroyed inside `with_script`.
    seat_->with_script([this](Script& script) { script.log.push_back(name_ + " off"); });
  }
  bool is_on() const override { return true; }

private:
  std::shared_ptr<ScriptedSeat> seat_;
  std::string name_;
};

Result<std::unique_ptr<Protection>> ScriptedSeat::block_input() {
  return NotedProtection::begin(shared_from_this(), "block");
}

Result<std::unique_ptr<Protection>> ScriptedSeat::cover_screens(std::string text) {
  // The text becomes part of the name: covering with "Hi" notes "cover with Hi on", and later
  // "cover with Hi off".
  return NotedProtection::begin(shared_from_this(), "cover with " + text);
}

Result<void> ScriptedSeat::restart(Duration delay, std::string_view reason) {
  return with_script([&](Script& script) -> Result<void> {
    // Dividing by one second leaves a plain number, so a delay of a minute reads "restart in 60
    // s".
    script.log.push_back(fmt::format("restart in {} s: {}", delay / std::chrono::seconds(1), reason));
    if (script.computer_failure) return tl::unexpected(*script.computer_failure);
    return {};
  });
}

Result<void> ScriptedSeat::lock() {
  return with_script([](Script& script) -> Result<void> {
    script.log.emplace_back("lock");
    if (script.computer_failure) return tl::unexpected(*script.computer_failure);
    return {};
  });
}

}  // namespace zelto::platform
