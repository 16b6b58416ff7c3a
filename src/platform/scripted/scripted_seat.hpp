/*
 * Declares a seat that is itself each of its parts: the accessors return the one object as the
 * interface that was asked for. Those interfaces are private bases, so callers reach them through
 * the accessors alone. What can change sits in one Script, which a test prepares and reads through
 * `with_script`. The seat has to live in a shared pointer, because what it opens shares its
 * ownership.
 */
#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.hpp"
#include "platform/seat.hpp"

namespace zelto::platform {

/// A seat that does what a test says, and notes what is done to it.
class ScriptedSeat : public Seat,
                     private InputDesktops,
                     private Displays,
                     private ScreenSource,
                     private Clipboard,
                     private Protections,
                     private Computer,
                     private SoundDevices,
                     public std::enable_shared_from_this<ScriptedSeat> {
public:
  struct Picture {
    Bytes memory;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::size_t pitch = 0;  // 0: packed rows
    bool is_bgra = true;
    bool hides_protected = false;
    unsigned rotation = 1;
  };

  struct Script {
    // A Result in the script holds either the answer or the failure to give instead.
    Result<std::string> input_desktop = "Default";
    std::string thread_desktop = "Default";  // of all threads
    bool is_interactive = true;
    // The optional failures are not used up: once set, they make each such call fail until the
    // test clears them.
    std::optional<Failure> move_failure;

    Result<std::vector<DisplayOutput>> outputs;
    Result<Rectangle> bounds;
    Result<PointerShape> pointer = PointerShape::arrow;

    std::optional<Failure> stream_failure;
    std::deque<Result<Picture>> pictures;  // what streams show one after another; then nothing changes
    std::optional<Failure> region_failure;
    // It is given again at each grab, unlike the pictures, which are taken from their queue.
    Result<Bytes> region;
    // It is called with the mutex held, so it has to use its argument and not `with_script`.
    std::function<void(Script&)> during_grab;  // what happens while a region is copied

    bool takes_input = true;
    std::uint8_t missing_virtual_key = 0;

    std::optional<Failure> clipboard_failure;

    // One failure serves both blocking the input and covering the screens.
    std::optional<Failure> protection_failure;
    // One failure serves both the restart and the lock.
    std::optional<Failure> computer_failure;

    std::vector<std::string> log;
  };

  /// Runs `change` while nobody else looks.
  template <class Change>
  auto with_script(Change&& change) {
    // The mutex is not recursive, so `change` must not call `with_script` again or a method that
    // uses it. The plain `auto` return type gives the caller a copy, even if `change` returns a
    // reference, so nothing of the script is used after the lock has gone.
    const std::lock_guard lock(mutex_);
    return change(script_);
  }

  std::vector<std::string> take_log() {
    // Reading and emptying happen under one lock, so a line noted meanwhile is neither lost nor
    // given twice.
    return with_script([](Script& script) { return std::exchange(script.log, {}); });
  }

  InputDesktops& desktops() override { return *this; }
  Displays& displays() override { return *this; }
  ScreenSource& screen() override { return *this; }
  Clipboard& clipboard() override { return *this; }
  Protections& protections() override { return *this; }
  Computer& computer() override { return *this; }
  SoundDevices& sound() override { return *this; }
  std::unique_ptr<InputSink> open_input() override;
  Result<std::unique_ptr<Overlay>> open_overlay(const Rectangle& /*area*/, std::string_view /*title*/) override {
    return tl::unexpected(Failure::not_found());
  }

private:
  class Stream;
  class Region;
  class Sink;
  class NotedProtection;

  Result<std::string> input_desktop() override;
  std::string thread_desktop() override;
  Result<void> move_thread(const std::string& desktop) override;
  bool is_interactive() override;
  Result<std::vector<DisplayOutput>> outputs() override;
  Result<Rectangle> virtual_bounds() override;
  Result<PointerShape> pointer_shape() override;
  Result<std::unique_ptr<ScreenStream>> open_stream(const DisplayOutput& output) override;
  Result<std::unique_ptr<ScreenRegion>> open_region(const Rectangle& area) override;
  Result<void> set_text(SecretText text) override;
  Result<std::unique_ptr<Protection>> block_input() override;
  Result<std::unique_ptr<Protection>> cover_screens(std::string text) override;
  Result<void> restart(Duration delay, std::string_view reason) override;
  Result<void> lock() override;
  // The listeners and players are dropped unused, so this seat does not call them.
  Open open_microphone(std::shared_ptr<SoundListener>, Duration) override { return nullptr; }
  Open open_own_sound(std::shared_ptr<SoundListener>, Duration) override { return nullptr; }
  Open open_loudspeakers(std::shared_ptr<SoundPlayer>, Duration) override { return nullptr; }

  // It guards `script_`, as streams, sinks and protections may be used on other threads than the
  // test's.
  std::mutex mutex_;
  Script script_;
};

}  // namespace zelto::platform
