#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <string>

#include "media/displays.hpp"
#include "media/frame_slot.hpp"
#include "platform/seat.hpp"

namespace zelto::media {

/// What a capture thread shares with its owner.
struct CaptureThreadContext {
  std::shared_ptr<platform::Seat> seat;
  DisplayInfo target;
  std::promise<std::optional<std::string>> started;  // nothing, or why it could not start
  std::shared_ptr<FrameSlot> slot;
  std::shared_ptr<const std::atomic<bool>> stop;
};

/// Publishes pictures of a display until it is told to stop or capturing fails for good; then gives the reason. Follows
/// the input desktop, and waits in silence for a display that is not there.
std::optional<std::string> run_display_capture_thread(CaptureThreadContext context);

}  // namespace zelto::media
