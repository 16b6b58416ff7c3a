/*
 * Checks that a slot gives up on a start that hangs, replaces a protection that ended and stays
 * off when a start throws. A shared counter tells how many protections were made and how many
 * still exist, which shows whether late or replaced ones were really destroyed.
 */
#include "host/protection_slot.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/clock.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;
using platform::Protection;
using platform::Result;

/// What protections a test has made, and how many of them last.
struct Made {
  std::atomic<int> count = 0;
  std::atomic<int> live = 0;
  std::atomic<bool> work = true;  // none ends by itself
};

struct CountedProtection : Protection {
  explicit CountedProtection(Made& made) : made(made) { ++made.count, ++made.live; }
  ~CountedProtection() override { --made.live; }
  bool is_on() const override { return made.work; }
  Made& made;
};

TEST(ProtectionSlot, GivesUpOnADesktopThatHangs) {
  static Made made;  // a thread may use it to the end
  static std::atomic<bool> hangs = true;
  ProtectionSlot slot([]() -> Result<std::unique_ptr<Protection>> {
    while (hangs) std::this_thread::sleep_for(1ms);
    return std::make_unique<CountedProtection>(made);
  });
  const Instant start = SteadyClock::now();
  // The start is still in its loop when the slot's two seconds of patience run out.
  const auto refused = slot.set_protection_thread(true);
  ASSERT_FALSE(refused);
  EXPECT_STREQ(refused.error().what(), "The protection did not start");
  EXPECT_TRUE(slot.set_protection_thread(false));
  EXPECT_LT(SteadyClock::now() - start, 20s);
  EXPECT_FALSE(slot.is_on());

  hangs = false;
  // The slot first waits for the late start to finish. Its protection is destroyed because nobody
  // takes the report, and a second one is made: two made, one alive.
  EXPECT_TRUE(slot.set_protection_thread(true)) << "once the late one is gone";
  EXPECT_EQ(made.count, 2);
  EXPECT_EQ(made.live, 1);
  EXPECT_TRUE(slot.set_protection_thread(false));
  EXPECT_EQ(made.live, 0);
}

TEST(ProtectionSlot, ReplacesAProtectionThatEnded) {
  Made made;
  ProtectionSlot slot([&] { return Result<std::unique_ptr<Protection>>(std::make_unique<CountedProtection>(made)); });
  EXPECT_TRUE(slot.set_protection_thread(true));
  EXPECT_TRUE(slot.set_protection_thread(true));
  EXPECT_EQ(made.count, 1);
  // The object still exists but reports itself off, so the slot must drop it before it starts
  // another.
  made.work = false;
  EXPECT_FALSE(slot.is_on());
  EXPECT_TRUE(slot.set_protection_thread(true));
  EXPECT_EQ(made.count, 2);
  EXPECT_EQ(made.live, 1);
}

TEST(ProtectionSlot, StaysOffWhenTheStartFails) {
  // The exception destroys the promise unfulfilled, so the waiting side gets an error at once
  // instead of using up its patience.
  ProtectionSlot slot([]() -> Result<std::unique_ptr<Protection>> { throw std::runtime_error("no thread"); });
  EXPECT_FALSE(slot.set_protection_thread(true));
  EXPECT_FALSE(slot.is_on());
  EXPECT_TRUE(slot.set_protection_thread(false));
}

}  // namespace
}  // namespace zelto::host
