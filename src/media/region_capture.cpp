#include "media/region_capture.hpp"

#include <algorithm>

#include "media/input_desktop.hpp"
#include "media/picture_copy.hpp"

namespace zelto::media {

tl::expected<RegionCapture, CaptureError> RegionCapture::open(platform::Seat& seat, const DisplayInfo& target) {
  if (!thread_on_input_desktop(seat.desktops())) {
    return tl::unexpected(CaptureError{CaptureError::Kind::permission_required});
  }
  auto region = seat.screen().open_region(target.area());
  if (!region) return tl::unexpected(capture_error_from(region.error()));
  return RegionCapture(std::move(*region), target.area());
}

tl::expected<bool, CaptureError> RegionCapture::wait_for_change(Duration limit) {
  return region_->wait_for_change(limit).map_error(capture_error_from);
}

tl::expected<BgraFrame, CaptureError> RegionCapture::capture_picture(platform::InputDesktops& desktops) {
  const CaptureError not_there{CaptureError::Kind::permission_required};
  if (!thread_on_input_desktop(desktops)) return tl::unexpected(not_there);
  const auto memory = region_->grab_region();
  if (!memory) return tl::unexpected(capture_error_from(memory.error()));
  if (memory->size() < std::size_t{4} * area_.width * area_.height) {
    return tl::unexpected(CaptureError::failed("Windows returned no fallback frame storage"));
  }
  // A picture taken while the desktops changed may show what the person does not see.
  if (!thread_on_input_desktop(desktops)) return tl::unexpected(not_there);

  const PictureView picture{memory->data(), std::size_t{4} * area_.width, area_.width, area_.height};
  const std::uint64_t longest = std::max(area_.width, area_.height);
  const std::uint64_t factor = (longest + max_frame_side - 1) / max_frame_side;
  const std::uint64_t width = (area_.width + factor - 1) / factor;
  const std::uint64_t height = (area_.height + factor - 1) / factor;
  return new_bgra_frame(width, height, 4 * width, factor == 1 ? copy_picture(picture) : copy_reduced(picture, factor))
      .map_error(
          [](FrameLayoutError error) { return CaptureError::failed(std::string(frame_layout_error_text(error))); });
}

}  // namespace zelto::media
