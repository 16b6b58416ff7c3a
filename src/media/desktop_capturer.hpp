#pragma once

#include <memory>
#include <optional>
#include <tl/expected.hpp>

#include "base/clock.hpp"
#include "media/bgra_frame.hpp"
#include "media/capture_error.hpp"
#include "media/displays.hpp"
#include "media/region_capture.hpp"
#include "platform/seat.hpp"

namespace zelto::media {

/// Turns one display, or all of them together, into pictures. One display is a stream of pictures where the computer
/// has that; until the stream has shown something, copies of the desktop fill in for it. Belongs to one thread.
class DesktopCapturer {
public:
  /// Nothing when there was nothing new within the wait, which may be shorter than asked for.
  tl::expected<std::optional<BgraFrame>, CaptureError> capture_desktop_frame(Duration timeout);

  /// Memory of an old picture, for the next one.
  void reuse(Pixels memory) {
    if (!memory.empty()) spare_ = std::move(memory);
  }

private:
  friend tl::expected<DesktopCapturer, CaptureError> open_desktop_capturer(std::shared_ptr<platform::Seat> seat,
                                                                           const DisplayInfo& target);
  using Captured = tl::expected<std::optional<BgraFrame>, CaptureError>;

  DesktopCapturer(std::shared_ptr<platform::Seat> seat, DisplayInfo target)
      : seat_(std::move(seat)), target_(std::move(target)) {}
  tl::expected<void, CaptureError> open_display();
  tl::expected<void, CaptureError> open_all_displays();

  Captured capture_all_displays(Duration timeout);
  Captured capture_changed_region(Duration timeout);
  Captured capture_from_stream(Duration timeout);
  tl::expected<BgraFrame, CaptureError> capture_region_of_display();

  /// Opens a copy of the desktop when that is possible.
  void try_region();

  std::shared_ptr<platform::Seat> seat_;
  DisplayInfo target_;
  std::unique_ptr<platform::ScreenStream> stream_;
  std::optional<RegionCapture> region_;
  std::optional<Pixels> previous_;  // the last picture when there is no stream
  Pixels spare_;
  bool is_content_confirmed_ = false;
};

tl::expected<DesktopCapturer, CaptureError> open_desktop_capturer(std::shared_ptr<platform::Seat> seat,
                                                                  const DisplayInfo& target);

}  // namespace zelto::media
