/*
 * Hands the newest picture or the final error from a publisher to threads and tasks. Publishing
 * changes the state under mutex_ and wakes everybody afterwards; the blocking wait and try_take
 * both read it through look, so they answer alike.
 */
#include "media/frame_slot.hpp"

#include <limits>
#include <utility>

namespace zelto::media {

void FrameSlot::publish_captured_frame(BgraFrame frame) {
  const auto keep_memory = [spare = spare_](BgraFrame* gone) {
    // Declared before the lock and so destroyed after it: the former spare memory, swapped in
    // here, is freed with the mutex open.
    const std::unique_ptr<BgraFrame> owned(gone);
    const std::lock_guard lock(spare->mutex);
    std::swap(spare->pixels, owned->pixels);
  };
  // Pictures take time to wipe, so whatever goes does so after the lock is free again.
  SharedFrame going(new BgraFrame(std::move(frame)), keep_memory);
  {
    const std::lock_guard lock(mutex_);
    if (error_) return;
    // One more step would wrap to 0, which consumers would take for an old picture.
    if (sequence_ == std::numeric_limits<std::uint64_t>::max()) {
      error_ = CaptureError{CaptureError::Kind::stopped};
      going = std::exchange(latest_, nullptr);
    } else {
      ++sequence_;
      std::swap(latest_, going);
    }
  }
  tell_everybody();
}

void FrameSlot::publish_capture_error(CaptureError error) {
  SharedFrame going;
  {
    const std::lock_guard lock(mutex_);
    if (!error_) error_ = std::move(error);
    std::swap(latest_, going);
  }
  tell_everybody();
}

Pixels FrameSlot::take_spare_pixels() {
  const std::lock_guard lock(spare_->mutex);
  return std::exchange(spare_->pixels, {});
}

void FrameSlot::tell_everybody() {
  changed_.notify_all();
  watchers_.wake_all();
}

std::optional<CaptureResult> FrameSlot::look(std::uint64_t after_sequence) const {
  // Callers hold mutex_. The error comes first, which is what hides the pictures.
  if (error_) return CaptureResult(tl::unexpect, *error_);
  if (sequence_ <= after_sequence || !latest_) return std::nullopt;
  return CaptureResult(CapturedFrame{sequence_, latest_});
}

CaptureResult FrameSlot::wait_for_captured_frame(std::uint64_t after_sequence, Duration timeout) {
  std::unique_lock lock(mutex_);
  std::optional<CaptureResult> found;
  // The condition is checked once more when time runs out, so a late picture still counts.
  changed_.wait_for(lock, timeout, [&] { return (found = look(after_sequence)).has_value(); });
  if (found) return std::move(*found);
  return tl::unexpected(CaptureError{CaptureError::Kind::timed_out});
}

std::optional<CaptureResult> FrameSlot::NewerThan::try_take() const {
  const std::lock_guard lock(slot_->mutex_);
  return slot_->look(sequence_);
}

}  // namespace zelto::media
