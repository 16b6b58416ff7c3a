/*
 * Walks two sessions through sharing one key, asking the tracker before each note, since the
 * answers depend on who holds the code at that moment.
 */
#include "host/input/press_tracker.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zelto::host {
namespace {

TEST(PressTracker, PressesOnceForSeveralHands) {
  const Uuid first = Uuid::random();
  const Uuid second = Uuid::random();
  const PressTracker::Code key{PressTracker::Code::Kind::key, 4};
  // Has the same number as the key, so only the kind keeps the two apart.
  const PressTracker::Code button{PressTracker::Code::Kind::button, 4};
  PressTracker tracker;
  EXPECT_TRUE(tracker.press_reaches_system(key, first));
  tracker.note_press(key, first);
  EXPECT_TRUE(tracker.press_reaches_system(key, first)) << "a repeated press";
  EXPECT_FALSE(tracker.press_reaches_system(key, second));
  EXPECT_TRUE(tracker.press_reaches_system(button, second));
  tracker.note_press(key, second);
  tracker.note_press(button, second);

  // The second session still holds the key, so this release must not reach the system.
  EXPECT_FALSE(tracker.release_reaches_system(key, first));
  tracker.note_release(key, first);
  EXPECT_FALSE(tracker.release_reaches_system(key, first)) << "not held any more";
  EXPECT_TRUE(tracker.release_reaches_system(key, second));
  // Codes come out in map order, which puts keys before buttons.
  EXPECT_THAT(tracker.held_by(second), testing::ElementsAre(key, button));
  tracker.note_release(key, second);
  EXPECT_THAT(tracker.held_by(second), testing::ElementsAre(button));
}

}  // namespace
}  // namespace zelto::host
