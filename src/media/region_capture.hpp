#pragma once

#include <memory>
#include <tl/expected.hpp>

#include "base/clock.hpp"
#include "media/bgra_frame.hpp"
#include "media/capture_error.hpp"
#include "media/displays.hpp"
#include "platform/seat.hpp"

namespace zelto::media {

/// Copies a rectangle of the desktop: for all displays together, and for a display that gives no stream of pictures.
/// Only works on the desktop that the person at the computer has before them. Belongs to one thread.
class RegionCapture {
public:
  static tl::expected<RegionCapture, CaptureError> open(platform::Seat& seat, const DisplayInfo& target);

  /// False when the rectangle surely looks as it did in the last picture.
  tl::expected<bool, CaptureError> wait_for_change(Duration limit);

  /// Areas with a side of more than 8192 pixels come reduced by the smallest whole factor that makes them fit.
  tl::expected<BgraFrame, CaptureError> capture_picture(platform::InputDesktops& desktops);

private:
  RegionCapture(std::unique_ptr<platform::ScreenRegion> region, const platform::Rectangle& area)
      : region_(std::move(region)), area_(area) {}

  std::unique_ptr<platform::ScreenRegion> region_;
  platform::Rectangle area_;
};

}  // namespace zelto::media
