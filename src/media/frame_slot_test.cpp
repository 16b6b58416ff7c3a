/*
 * Checks the slot with pictures of one pixel, told apart by their value. All but the last test
 * publish and wait on a single thread, where the outcome is settled before the wait begins; the
 * last one wakes a blocked thread and a task from another thread.
 */
#include "media/frame_slot.hpp"

#include <gtest/gtest.h>

#include <chrono>
#include <limits>
#include <thread>

#include "async/runtime.hpp"

namespace zelto::media {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

BgraFrame frame_of(std::uint8_t value) {
  return new_bgra_frame(1, 1, 4, Pixels(4, value)).value();
}

// No byte is -1, so an error cannot pass for a picture.
int value_of(const CaptureResult& result) {
  return result ? result->frame->pixels[0] : -1;
}

// Needs a failed result, as a success has no error to read.
CaptureError::Kind kind_of(const CaptureResult& result) {
  return result.error().kind;
}

TEST(FrameSlot, GivesTheNewestPictureOnceToEachConsumer) {
  FrameSlot slot;
  EXPECT_EQ(kind_of(slot.wait_for_captured_frame(0, milliseconds(5))), CaptureError::Kind::timed_out);
  slot.publish_captured_frame(frame_of(1));
  slot.publish_captured_frame(frame_of(2));
  for (const char* consumer : {"video", "early picture"}) {
    SCOPED_TRACE(consumer);
    const CaptureResult newest = slot.wait_for_captured_frame(0, milliseconds(5));
    EXPECT_EQ(value_of(newest), 2);
    EXPECT_EQ(newest->sequence, 2u);
    EXPECT_EQ(kind_of(slot.wait_for_captured_frame(2, milliseconds(5))), CaptureError::Kind::timed_out);
  }
}

TEST(FrameSlot, KeepsTheFirstErrorAndHidesPictures) {
  FrameSlot slot;
  slot.publish_captured_frame(frame_of(1));
  const CaptureResult held = slot.wait_for_captured_frame(0, Duration(0));
  slot.publish_capture_error(CaptureError::failed("first"));
  slot.publish_capture_error({CaptureError::Kind::stopped});
  slot.publish_captured_frame(frame_of(2));
  EXPECT_EQ(slot.wait_for_captured_frame(0, seconds(5)).error(), CaptureError::failed("first"));
  EXPECT_EQ(value_of(held), 1) << "who has a picture keeps it";
}

TEST(FrameSlot, KeepsTheMemoryOfPicturesThatNobodyLooksAt) {
  FrameSlot slot;
  slot.publish_captured_frame(frame_of(1));
  std::optional held = slot.wait_for_captured_frame(0, Duration(0));
  slot.publish_captured_frame(frame_of(2));
  // The slot has let go of picture 1, but `held` still shares it, so its memory is not spare until
  // the reset.
  EXPECT_TRUE(slot.take_spare_pixels().empty());
  held.reset();
  EXPECT_EQ(slot.take_spare_pixels().size(), 4u);
}

TEST(FrameSlot, StopsWhenItsNumbersAreUsedUp) {
  // No number is left, so the first picture already ends the capture.
  FrameSlot slot(std::numeric_limits<std::uint64_t>::max());
  slot.publish_captured_frame(frame_of(1));
  EXPECT_EQ(kind_of(slot.wait_for_captured_frame(0, Duration(0))), CaptureError::Kind::stopped);
}

TEST(FrameSlot, WakesThreadsAndTasks) {
  FrameSlot slot;
  const async::Runtime runtime({.name = "test"});
  // The slot is a parameter because captures would die with the temporary lambda while the
  // coroutine still runs.
  auto task = runtime.spawn([](FrameSlot& slot) -> async::Awaitable<int> {
    co_return value_of(co_await async::take(slot.newer_than(0)));
  }(slot));
  const std::jthread publisher([&] {
    // Gives both waiters time to block first.
    std::this_thread::sleep_for(milliseconds(20));
    slot.publish_captured_frame(frame_of(1));
  });
  EXPECT_EQ(value_of(slot.wait_for_captured_frame(0, seconds(10))), 1);
  EXPECT_EQ(task.wait().value(), 1);
}

}  // namespace
}  // namespace zelto::media
