#include "media/capture_thread.hpp"

#include <chrono>
#include <thread>
#include <utility>

#include "media/desktop_capturer.hpp"
#include "media/display_selection.hpp"
#include "media/input_desktop.hpp"

namespace zelto::media {
namespace {

constexpr std::chrono::milliseconds reopen_interval{100};
constexpr std::chrono::milliseconds picture_wait{100};
constexpr std::chrono::seconds between_looks{1};

/// A display that is only switched off and on, or gets another resolution, is back before this.
constexpr std::chrono::seconds longest_absence{2};

/// Finds what to capture: the target or, where that stays away while there are others, what stands in for it.
class Finder {
public:
  Finder(std::shared_ptr<platform::Seat> seat, const DisplayInfo& target, async::Cell<std::string> shown)
      : seat_(std::move(seat)), target_(target), target_id_(shown.get()), shown_(std::move(shown)) {}

  /// Opens it where it is now: resolutions and arrangements change while a display is away.
  std::optional<DesktopCapturer> open() {
    follow_input_desktop(seat_->desktops());
    const auto displays = list_displays(seat_->displays());
    const Instant now = SteadyClock::now();
    auto found = displays ? current_display(*displays, target_) : std::nullopt;
    if (found || !displays || displays->empty()) {
      missing_since_.reset();
    } else if (!missing_since_) {
      missing_since_ = now;
    } else if (now - *missing_since_ >= longest_absence) {
      found = displays->front();
    }
    if (!found) return std::nullopt;
    auto capturer = open_desktop_capturer(seat_, *found);
    if (!capturer) return std::nullopt;
    std::string shown = missing_since_ ? display_selection_id(*found) : target_id_;
    if (shown != shown_.get()) shown_.set(std::move(shown));
    next_look_ = now + between_looks;
    return std::move(*capturer);
  }

  /// True when nothing has to stand in any longer.
  bool is_target_back() {
    if (!missing_since_ || SteadyClock::now() < next_look_) return false;
    next_look_ = SteadyClock::now() + between_looks;
    const auto displays = list_displays(seat_->displays());
    return displays && current_display(*displays, target_);
  }

private:
  const std::shared_ptr<platform::Seat> seat_;
  const DisplayInfo target_;
  const std::string target_id_;
  async::Cell<std::string> shown_;
  std::optional<Instant> missing_since_;  // while there are others
  Instant next_look_;
};

/// True for what passes by itself: the display is away, or the person went to another desktop.
bool may_come_back(const CaptureError& error) {
  return error.kind == CaptureError::Kind::target_unavailable || error.kind == CaptureError::Kind::permission_required;
}

}  // namespace

std::optional<std::string> run_display_capture_thread(CaptureThreadContext context) {
  const auto& [seat, target, started, slot, stop, shown] = context;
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

  Finder finder(seat, target, shown);
  while (!*stop) {
    if (!capturer) {
      std::this_thread::sleep_for(reopen_interval);
      capturer = finder.open();
      continue;
    }
    if (finder.is_target_back()) {
      capturer.reset();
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
