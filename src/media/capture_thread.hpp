#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <string>

#include "async/cell.hpp"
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
  async::Cell<std::string> shown;  // the id of the display that is captured
};

/// Publishes pictures of a display until it is told to stop or capturing fails for good; then gives the reason. Follows
/// the input desktop. Where the display is unplugged, another one stands in for it until it is back; without any other
/// it is waited for in silence.
std::optional<std::string> run_display_capture_thread(CaptureThreadContext context);

}  // namespace zelto::media
