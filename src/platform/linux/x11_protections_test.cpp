#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/linux/x11_seat.hpp"
#include "platform/scripted/persons_hands.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"

namespace zelto::platform {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::uint8_t code_of_a = 38;
constexpr std::uint8_t code_of_b = 56;
constexpr std::uint8_t code_of_shift = 50;
constexpr KeyPlace key_b{.scan = 48};

class X11ProtectionsTest : public testing::Test {
protected:
  std::unique_ptr<Protection> block() const { return seat->protections().block_input().value(); }

  const VirtualServer server;
  WatcherWindow window{server.display()};
  const PersonsHands person{server.display()};
  const std::shared_ptr<Seat> seat = x11_seat(server.display());
  const std::unique_ptr<InputSink> viewer = seat->open_input();
};

TEST_F(X11ProtectionsTest, TheBlockKeepsThePersonOutAndLetsTheViewerWork) {
  const auto both_type = [&](std::size_t events) {
    window.forget();
    for (const bool down : {true, false}) {
      person.key(code_of_a, down);
      person.button(1, down);
      viewer->send_key(key_b, down);
    }
    return window.wait_for_events(events);
  };
  EXPECT_EQ(both_type(6).size(), 6u);
  auto protection = block();
  EXPECT_TRUE(protection->is_on());
  EXPECT_THAT(both_type(2), ElementsAre("key b", "key release b"));
  protection = nullptr;
  EXPECT_EQ(both_type(6).size(), 6u);
}

TEST_F(X11ProtectionsTest, TheBlockLetsGoOfWhatThePersonHeld) {
  viewer->send_key(key_b, true);
  person.key(code_of_shift, true);
  person.key(code_of_a, true);
  person.button(1, true);
  window.wait_for_events(4);
  window.forget();
  const auto protection = block();
  EXPECT_THAT(window.held_down(), ElementsAre(fmt::format("key {}", code_of_b)));
  EXPECT_THAT(window.wait_for_events(3), testing::UnorderedElementsAre("key release A", "key release Shift_L",
                                                                       testing::StartsWith("button release 1")));
}

}  // namespace
}  // namespace zelto::platform
