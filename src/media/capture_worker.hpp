#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "async/cell.hpp"
#include "media/displays.hpp"
#include "media/frame_slot.hpp"
#include "platform/seat.hpp"

namespace zelto::media {

/// The owner's end of a thread that captures a display. Starting and stopping block. A worker that is dropped stops by
/// itself, without anybody waiting for it.
class CaptureWorker {
public:
  CaptureWorker(CaptureWorker&&) = default;
  CaptureWorker& operator=(CaptureWorker&& other) noexcept;
  ~CaptureWorker();

  const std::shared_ptr<FrameSlot>& slot() const { return slot_; }

  /// The display that the pictures show, by its id. Another one stands in for one that is unplugged.
  const async::Cell<std::string>& shown() const { return shown_; }

  /// Waits at most 3 seconds for the thread. Nothing, or what went wrong; no picture is delivered any more in both
  /// cases. Stopping twice does no harm.
  std::optional<std::string> stop_capture_worker();

private:
  friend CaptureWorker start_capture_worker(std::shared_ptr<platform::Seat> seat, const DisplayInfo& target);
  CaptureWorker() = default;
  void revoke();

  std::shared_ptr<std::atomic<bool>> stop_;
  std::shared_ptr<FrameSlot> slot_;
  async::Cell<std::string> shown_;
  std::future<std::optional<std::string>> result_;
  std::thread thread_;
};

/// Fails with an `EngineError` when the thread cannot start capturing within 10 seconds.
CaptureWorker start_capture_worker(std::shared_ptr<platform::Seat> seat, const DisplayInfo& target);

}  // namespace zelto::media
