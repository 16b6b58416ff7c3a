/*
 * Captures one display, or all displays together, as BGRA frames. A single display is read from a
 * screen stream where one opens; otherwise, and for the combined desktop, a region of the screen
 * is copied. The stream path also borrows a region copy at the start, until it is settled that the
 * stream shows real content. A call yields a frame, nothing when there is no new picture, or an
 * error. Region copies are preceded by a check that the target still has its place.
 */
#include "media/desktop_capturer.hpp"

#include <algorithm>
#include <chrono>

#include "media/input_desktop.hpp"
#include "media/picture_copy.hpp"

namespace zelto::media {
namespace {

using std::chrono::milliseconds;

// Never destroyed, so no destructor runs for it at exit.
[[clang::no_destroy]] const CaptureError target_unavailable{CaptureError::Kind::target_unavailable};

Duration clamp_wait(Duration timeout, milliseconds shortest, milliseconds longest) {
  return std::clamp<Duration>(timeout, shortest, longest);
}

bool is_at(const platform::DisplayOutput& output, const DisplayInfo& target) {
  // The edges are widened before the subtraction, so far-apart coordinates cannot overflow.
  return output.is_attached && output.left == target.left && output.top == target.top &&
         std::int64_t{output.right} - output.left == target.width &&
         std::int64_t{output.bottom} - output.top == target.height;
}

/// Why a target is not among the outputs: another one has its place, or there are fewer now.
CaptureError reason_for_absence(const std::vector<platform::DisplayOutput>& outputs, const DisplayInfo& target) {
  const bool is_replaced = std::ranges::any_of(outputs, [&](const platform::DisplayOutput& output) {
    return output.adapter == target.adapter && output.output == target.output;
  });
  return is_replaced ? target_unavailable : capture_error_from(platform::Failure::not_found());
}

/// Gives the picture back to its source on every way out.
class Release {
public:
  explicit Release(platform::ScreenStream& stream) : stream_(&stream) {}
  ~Release() {
    if (stream_ != nullptr) stream_->release_picture();
  }
  // A copy would give the same picture back twice.
  Release(const Release&) = delete;
  Release& operator=(const Release&) = delete;
  // Clears the pointer first, so the destructor does not release again. It may be called only
  // once, since a second call would go through null.
  platform::Result<void> now() { return std::exchange(stream_, nullptr)->release_picture(); }

private:
  platform::ScreenStream* stream_;
};

tl::expected<Pixels, CaptureError> copy_from_stream(const platform::ScreenPicture& picture, Pixels memory) {
  const auto is_side = [](std::uint32_t length) { return length >= 1 && length <= max_frame_side; };
  if (!is_side(picture.width) || !is_side(picture.height) || !picture.is_bgra) {
    return tl::unexpected(CaptureError::failed("Unsupported desktop texture layout"));
  }
  const std::size_t row = std::size_t{4} * picture.width;
  // The pitch is bounded before it is multiplied, which keeps the product within max_frame_bytes.
  // The last row needs only its pixels, not a full pitch: 100 by 10 pixels at a pitch of 512 need
  // 9 * 512 + 400 = 5008 bytes.
  if (picture.pitch < row || picture.pitch > max_frame_bytes / picture.height ||
      picture.memory.size() < picture.pitch * (picture.height - 1) + row) {
    return tl::unexpected(CaptureError::failed("Invalid mapped desktop layout"));
  }
  return copy_picture({picture.memory.data(), picture.pitch, picture.width, picture.height}, std::move(memory));
}

}  // namespace

tl::expected<DesktopCapturer, CaptureError> open_desktop_capturer(std::shared_ptr<platform::Seat> seat,
                                                                  const DisplayInfo& target) {
  DesktopCapturer capturer(std::move(seat), target);
  // Success leaves a region for the combined target, and a stream or a region for a single
  // display. The capture methods use them on that understanding.
  const auto opened = target.is_combined() ? capturer.open_all_displays() : capturer.open_display();
  if (!opened) return tl::unexpected(opened.error());
  return capturer;
}

tl::expected<void, CaptureError> DesktopCapturer::open_all_displays() {
  const auto displays = list_displays(seat_->displays());
  if (!displays) return tl::unexpected(displays.error());
  const auto bounds = all_displays_bounds(*displays);
  // A different area means that the displays were rearranged since the target was chosen.
  if (!bounds || bounds->area() != target_.area()) return tl::unexpected(target_unavailable);
  // A desktop that gives no picture of one display gives none of all, and says better why.
  if (const auto first = open_desktop_capturer(seat_, displays->front()); !first) return tl::unexpected(first.error());
  auto region = RegionCapture::open(*seat_, target_);
  if (!region) return tl::unexpected(region.error());
  region_ = std::move(*region);
  return {};
}

tl::expected<void, CaptureError> DesktopCapturer::open_display() {
  const auto outputs = seat_->displays().outputs();
  if (!outputs) return tl::unexpected(capture_error_from(outputs.error()));
  const auto output = find_same_display(*outputs, target_);
  if (output == outputs->end()) return tl::unexpected(reason_for_absence(*outputs, target_));
  if (!output->is_attached) return tl::unexpected(target_unavailable);
  auto stream = seat_->screen().open_stream(*output);
  if (stream) {
    stream_ = std::move(*stream);
    return {};
  }
  try_region();
  if (region_) return {};
  // When the region fails too, the stream's error is the one reported.
  return tl::unexpected(capture_error_from(stream.error()));
}

void DesktopCapturer::try_region() {
  // Failure is silent and leaves region_ as it was, so callers look at region_ afterwards.
  if (!thread_on_input_desktop(seat_->desktops())) return;
  if (auto region = RegionCapture::open(*seat_, target_)) region_ = std::move(*region);
}

DesktopCapturer::Captured DesktopCapturer::capture_desktop_frame(Duration timeout) {
  if (target_.is_combined()) return capture_all_displays(timeout);
  return stream_ ? capture_from_stream(timeout) : capture_changed_region(timeout);
}

DesktopCapturer::Captured DesktopCapturer::capture_all_displays(Duration timeout) {
  const auto has_changed = region_->wait_for_change(clamp_wait(timeout, milliseconds(1), milliseconds(50)));
  if (!has_changed) return tl::unexpected(has_changed.error());
  // The arrangement is checked even when nothing changed, so a rearranged desktop is noticed while
  // the screen stands still.
  const auto displays = list_displays(seat_->displays());
  if (!displays) return tl::unexpected(displays.error());
  const auto bounds = all_displays_bounds(*displays);
  if (!bounds || bounds->area() != target_.area()) return tl::unexpected(target_unavailable);
  if (*has_changed) return region_->capture_picture(seat_->desktops());
  // Without a change, "nothing new" is answered only if the thread can follow the input desktop;
  // otherwise the caller learns that permission is required.
  if (thread_on_input_desktop(seat_->desktops())) return std::nullopt;
  return tl::unexpected(CaptureError{CaptureError::Kind::permission_required});
}

DesktopCapturer::Captured DesktopCapturer::capture_changed_region(Duration timeout) {
  const auto waited = region_->wait_for_change(clamp_wait(timeout, milliseconds(33), milliseconds(100)));
  // Only the wait's error counts. The picture is copied whether or not a change was told, and the
  // comparison below drops repeats.
  if (!waited) return tl::unexpected(waited.error());
  auto frame = capture_region_of_display();
  if (!frame) return tl::unexpected(frame.error());
  if (previous_ == frame->pixels) return std::nullopt;
  // A copy is kept because the frame itself moves to the caller.
  previous_ = frame->pixels;
  return std::move(*frame);
}

tl::expected<BgraFrame, CaptureError> DesktopCapturer::capture_region_of_display() {
  if (!thread_on_input_desktop(seat_->desktops())) return tl::unexpected(target_unavailable);
  const auto outputs = seat_->displays().outputs();
  if (!outputs) return tl::unexpected(capture_error_from(outputs.error()));
  const auto output = find_same_display(*outputs, target_);
  // A display that moved or changed size would make the region show something else, so the place
  // is checked before each copy.
  if (output == outputs->end() || !is_at(*output, target_)) return tl::unexpected(target_unavailable);
  return region_->capture_picture(seat_->desktops());
}

DesktopCapturer::Captured DesktopCapturer::capture_from_stream(Duration timeout) {
  // The wait is shorter until the content is confirmed, so a still desktop gets its first copy
  // sooner.
  const milliseconds longest(is_content_confirmed_ ? 50 : 25);
  const auto picture = stream_->next_picture(clamp_wait(timeout, milliseconds(1), longest));
  if (!picture && picture.error().kind == platform::Failure::Kind::timed_out) {
    // A stream tells of changes only. A desktop that stands still is copied once.
    if (!is_content_confirmed_ && !region_) try_region();
    if (!region_) return std::nullopt;
    auto frame = capture_region_of_display();
    if (!frame) return tl::unexpected(frame.error());
    // Later timeouts then return nothing. A failed copy leaves both members as they were, so the
    // next timeout tries again.
    is_content_confirmed_ = true;
    region_.reset();
    return std::move(*frame);
  }
  if (!picture) return tl::unexpected(capture_error_from(picture.error()));

  // From here every return gives the picture back, also the error returns.
  Release release(*stream_);
  if (picture->is_bgra && picture->memory.empty()) {
    return tl::unexpected(CaptureError::failed("Windows returned no desktop resource"));
  }
  // The spare memory is handed over for the pixels, which leaves spare_ empty.
  auto pixels = copy_from_stream(*picture, std::exchange(spare_, {}));
  if (!pixels) return tl::unexpected(pixels.error());

  if (!is_content_confirmed_ || region_) {
    // A picture that hides protected content goes out as the stream gave it, without trying a
    // region copy instead.
    if (picture->hides_protected) {
      region_.reset();
    } else if (shows_something(*pixels)) {
      is_content_confirmed_ = true;
      region_.reset();
    } else if (!is_content_confirmed_) {
      // Streams show some desktops black that a copy can show.
      if (!region_) try_region();
      if (region_) {
        // The stream's picture is given back before the copy, whose frame replaces it.
        if (const auto released = release.now(); !released) return tl::unexpected(capture_error_from(released.error()));
        return capture_region_of_display();
      }
    }
  }

  std::size_t width = picture->width;
  std::size_t height = picture->height;
  if (picture->rotation > 4) return tl::unexpected(CaptureError::failed("Unsupported display rotation"));
  // Values 0 and 1 mean upright, and 2 to 4 mean one to three quarter turns. With 2, 1920 by 1080
  // becomes 1080 by 1920; with 3, a half turn, the sides stay.
  if (picture->rotation > 1) {
    const unsigned quarters = picture->rotation - 1;
    *pixels = rotate_picture(*pixels, width, height, quarters);
    if (quarters != 2) std::swap(width, height);
  }
  // The pixels are already copied, so the picture can go back; if that fails, the error is
  // returned instead of the frame.
  if (const auto released = release.now(); !released) return tl::unexpected(capture_error_from(released.error()));
  // The row length follows from the width after rotation.
  return new_bgra_frame(width, height, 4 * width, std::move(*pixels)).map_error([](FrameLayoutError error) {
    return CaptureError::failed(std::string(frame_layout_error_text(error)));
  });
}

}  // namespace zelto::media
