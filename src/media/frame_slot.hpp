#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <tl/expected.hpp>

#include "async/race.hpp"
#include "base/clock.hpp"
#include "media/bgra_frame.hpp"
#include "media/capture_error.hpp"

namespace zelto::media {

struct CapturedFrame {
  std::uint64_t sequence;
  SharedFrame frame;
};

using CaptureResult = tl::expected<CapturedFrame, CaptureError>;

/// Holds the newest picture of one capture for everybody who looks at it. Each consumer remembers the sequence number
/// that it saw last, so it gets each picture once and skips to the newest when it falls behind. The first error is
/// final and hides the pictures before it.
class FrameSlot {
public:
  explicit FrameSlot(std::uint64_t sequence = 0) : sequence_(sequence) {}

  void publish_captured_frame(BgraFrame frame);
  void publish_capture_error(CaptureError error);

  /// Memory of a picture that nobody looks at any more, if there is some: new memory for each one costs a large screen
  /// more than its copy.
  Pixels take_spare_pixels();

  /// Blocks until there is a picture after number `after_sequence`, an error, or the time is over.
  CaptureResult wait_for_captured_frame(std::uint64_t after_sequence, Duration timeout);

  /// The same for tasks: `co_await take(slot.newer_than(seen))`, or in a race with a deadline and other sources.
  class NewerThan {
  public:
    using value_type = CaptureResult;
    std::optional<CaptureResult> try_take() const;
    async::WatchList* watchers() const { return &slot_->watchers_; }

  private:
    friend class FrameSlot;
    NewerThan(FrameSlot& slot, std::uint64_t sequence) : slot_(&slot), sequence_(sequence) {}
    FrameSlot* slot_;
    std::uint64_t sequence_;
  };
  NewerThan newer_than(std::uint64_t sequence) { return {*this, sequence}; }

private:
  struct Spare {
    std::mutex mutex;
    Pixels pixels;
  };

  std::optional<CaptureResult> look(std::uint64_t after_sequence) const;
  void tell_everybody();

  std::mutex mutex_;
  std::condition_variable changed_;
  async::WatchList watchers_;
  std::optional<CaptureError> error_;
  std::uint64_t sequence_;
  SharedFrame latest_;
  std::shared_ptr<Spare> spare_ = std::make_shared<Spare>();  // pictures may outlive the slot
};

}  // namespace zelto::media
