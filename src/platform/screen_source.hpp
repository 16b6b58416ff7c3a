#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "base/clock.hpp"
#include "platform/displays.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

/// A picture in the memory of its source.
struct ScreenPicture {
  std::span<const std::uint8_t> memory;
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::size_t pitch = 0;         // bytes from one row to the next
  bool is_bgra = true;           // a byte each of blue, green and red, and one that says nothing
  bool hides_protected = false;  // what may not be copied is shown black
  unsigned rotation = 1;         // 0 and 1: upright; 2, 3 and 4: to be turned by 90, 180 and 270 degrees
};

/// The pictures of one output, each time that it changed. The pointer is never in them.
class ScreenStream {
public:
  virtual ~ScreenStream() = default;

  /// The first picture comes at once. Times out when nothing changed; access is lost when the output or the desktop
  /// changed.
  virtual Result<ScreenPicture> next_picture(Duration limit) = 0;

  /// Ends the use of the picture's memory. Each picture is released before the next one is asked for.
  virtual Result<void> release_picture() = 0;
};

/// A rectangle of the desktop that is copied on demand.
class ScreenRegion {
public:
  virtual ~ScreenRegion() = default;

  /// False when the rectangle surely looks as it did at the last copy, and did so for the whole time.
  virtual Result<bool> wait_for_change(Duration limit) = 0;

  /// Copies what the rectangle shows now: packed rows of blue, green, red and a byte that says nothing.
  virtual Result<std::span<const std::uint8_t>> grab_region() = 0;
};

/// Where pictures of the calling thread's desktop come from. What it opens belongs to that thread.
class ScreenSource {
public:
  virtual ~ScreenSource() = default;
  virtual Result<std::unique_ptr<ScreenStream>> open_stream(const DisplayOutput& output) = 0;
  virtual Result<std::unique_ptr<ScreenRegion>> open_region(const Rectangle& area) = 0;
};

}  // namespace zelto::platform
