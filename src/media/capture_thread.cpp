#include "media/capture_thread.hpp"

#include <chrono>
#include <thread>
#include <utility>

#include "media/desktop_capturer.hpp"
#include "media/input_desktop.hpp"

namespace zelto::media {
namespace {

constexpr std::chrono::milliseconds reopen_interval{100};
constexpr std::chrono::milliseconds picture_wait{100};

/// Opens the target where it is now: resolutions and arrangements change while a display is away.
std::optional<DesktopCapturer> reopen(const std::shared_ptr<platform::Seat>& seat, const DisplayInfo& target) {
  follow_input_desktop(seat->desktops());
  const auto displays = list_displays(seat->displays());
  const auto present = displays ? current_display(*displays, target) : std::nullopt;
  if (!present) return std::nullopt;
  auto capturer = open_desktop_capturer(seat, *present);
  return capturer ? std::optional(std::move(*capturer)) : std::nullopt;
}

/// True for what passes by itself: the display is away, or the person went to another desktop.
bool may_come_back(const CaptureError& error) {
  return error.kind == CaptureError::Kind::target_unavailable || error.kind == CaptureError::Kind::permission_required;
}

}  // namespace

std::optional<std::string> run_display_capture_thread(CaptureThreadContext context) {
  const auto& [seat, target, started, slot, stop] = context;
  const auto end_with = [&slot = slot](const CaptureError& error) {
    slot->publish_capture_error(error);
    return capture_error_text(error);
  };

  follow_input_desktop(seat->desktops());
  std::optional<DesktopCapturer> capturer;
  if (auto opened = open_desktop_capturer(seat, target)) {
    capturer = std::move(*opened);
  } else if (opened.error().kind != CaptureError::Kind::target_unavailable) {
    context.started.set_value(capture_error_text(opened.error()));
    return end_with(opened.error());
  }
  context.started.set_value(std::nullopt);

  while (!*stop) {
    if (!capturer) {
      std::this_thread::sleep_for(reopen_interval);
      capturer = reopen(seat, target);
      continue;
    }
    capturer->reuse(slot->take_spare_pixels());
    auto frame = capturer->capture_desktop_frame(picture_wait);
    if (frame) {
      if (*frame) slot->publish_captured_frame(std::move(**frame));
    } else if (may_come_back(frame.error())) {
      capturer.reset();
    } else {
      return end_with(frame.error());
    }
  }
  slot->publish_capture_error({CaptureError::Kind::stopped});
  return std::nullopt;
}

}  // namespace zelto::media
