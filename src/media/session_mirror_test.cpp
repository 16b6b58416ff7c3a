#include "media/session_mirror.hpp"

#include <gtest/gtest.h>

#include <string>

namespace zelto::media {
namespace {

/// What a receiver has for its watcher now.
std::string take_from(SessionMirror::Receiver& receiver) {
  const auto taken = receiver.try_take();
  if (!taken) return "nothing";
  if (const auto* missed = std::get_if<async::Missed>(&*taken)) return "missed " + std::to_string(missed->count);
  if (std::holds_alternative<MirrorClosed>(*taken)) return "closed";
  const auto& frame = *std::get<SharedMirrorFrame>(*taken);
  return (frame.is_keyframe ? "key " : "picture ") + std::to_string(frame.access_unit.size());
}

TEST(SessionMirror, ShowsEachPictureToEachWatcher) {
  SessionMirrors mirrors;
  EXPECT_FALSE(mirrors.subscribe_session_mirror());
  const auto mirror = mirrors.new_session_mirror();
  mirror->mirror_encoded_frame(Bytes{0, 0, 1, 0x65}, {});  // nobody watches
  EXPECT_FALSE(mirror->keyframe_wanted().try_take());
  auto first = mirrors.subscribe_session_mirror();
  auto second = mirrors.subscribe_session_mirror();
  EXPECT_TRUE(mirror->keyframe_wanted().try_take());
  EXPECT_FALSE(mirror->keyframe_wanted().try_take());
  const std::pair<Bytes, std::string> units[] = {
      {{0, 0, 1, 0x65}, "key 4"},     {{0, 0, 0, 1, 0x67, 1}, "key 6"}, {{0, 0, 1, 0x41, 0, 0, 1, 0x25}, "key 8"},
      {{0, 0, 1, 0x41}, "picture 4"}, {{0, 0, 1}, "picture 3"},         {{0x65}, "picture 1"},
  };
  for (const auto& [unit, expected] : units) {
    mirror->mirror_encoded_frame(unit, {});
    EXPECT_EQ(take_from(*first), expected);
    EXPECT_EQ(take_from(*second), expected);
  }
  for (int i = 0; i < 10; ++i) mirror->mirror_encoded_frame(Bytes{1}, {});
  EXPECT_EQ(take_from(*first), "missed 2");
  EXPECT_EQ(take_from(*first), "picture 1");
}

TEST(SessionMirror, ClosesWithItsLastPublisher) {
  SessionMirrors mirrors;
  auto host = mirrors.new_session_mirror();
  auto another_host = mirrors.acquire_session_mirror();
  EXPECT_EQ(host, another_host);
  auto watcher = mirrors.subscribe_session_mirror();
  host = nullptr;
  EXPECT_EQ(take_from(*watcher), "nothing");
  another_host = nullptr;
  EXPECT_EQ(take_from(*watcher), "closed");
  EXPECT_FALSE(mirrors.subscribe_session_mirror());
  EXPECT_TRUE(mirrors.acquire_session_mirror()) << "a new one";
}

TEST(SessionMirror, ClosesWhenItIsReplaced) {
  SessionMirrors mirrors;
  const auto old = mirrors.new_session_mirror();
  auto watcher = mirrors.subscribe_session_mirror();
  auto late_watcher = mirrors.subscribe_session_mirror();
  const auto replacement = mirrors.new_session_mirror();
  EXPECT_EQ(take_from(*watcher), "closed");
  for (int i = 0; i < 20; ++i) old->mirror_encoded_frame(Bytes{1}, {});  // its host does not know yet
  EXPECT_EQ(take_from(*late_watcher), "closed");
  EXPECT_EQ(take_from(*late_watcher), "nothing");
  EXPECT_EQ(mirrors.acquire_session_mirror(), replacement);
}

}  // namespace
}  // namespace zelto::media
