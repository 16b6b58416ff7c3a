#pragma once

#include <memory>
#include <string_view>

#include "platform/clipboard.hpp"
#include "platform/computer.hpp"
#include "platform/displays.hpp"
#include "platform/input_desktops.hpp"
#include "platform/input_sink.hpp"
#include "platform/overlay.hpp"
#include "platform/protections.hpp"
#include "platform/screen_source.hpp"
#include "platform/sound.hpp"

namespace zelto::platform {

/// The place in front of the computer: its displays, keyboard, mouse, clipboard and sound. All of it may be used from
/// any thread, and most of it blocks.
class Seat {
public:
  virtual ~Seat() = default;
  virtual InputDesktops& desktops() = 0;
  virtual Displays& displays() = 0;
  virtual ScreenSource& screen() = 0;
  virtual Clipboard& clipboard() = 0;
  virtual Protections& protections() = 0;
  virtual Computer& computer() = 0;
  virtual SoundDevices& sound() = 0;

  /// A sink for one session, used by one thread at a time. The first one releases what an engine that crashed left
  /// down.
  virtual std::unique_ptr<InputSink> open_input() = 0;

  /// An empty overlay on this part of the desktop that the person has before them.
  virtual Result<std::unique_ptr<Overlay>> open_overlay(const Rectangle& area, std::string_view title) = 0;
};

/// The seat of this computer: the same one for everybody in the process, since what is done to its keyboard must be
/// undone in one place.
std::shared_ptr<Seat> this_seat();

}  // namespace zelto::platform
