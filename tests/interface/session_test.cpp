#include <gmock/gmock.h>

#include <chrono>

#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/local_services.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;

/// Two computers at the local services: one with a screen, and one whose person wants to see it.
class Session : public TestHome {
protected:
  LocalServices services_;
  platform::VirtualServer screen_;
  SignedInComputer host_{home_ / "host", "Workshop", "pia@example.com", screen_.display()};
  SignedInComputer viewer_{home_ / "viewer", "Laptop", "pia@example.com"};
};

TEST_F(Session, one_person_sees_the_screen_of_another) {
  const std::string session = agree_to_session(viewer_, host_).id;
  const auto picture = viewer_.next_picture(session, 20s);
  ASSERT_TRUE(picture);
  EXPECT_EQ(as_text(picture->record.first(4)), "ZRF2");
  viewer_.call("remote_close", json::object({{"session", session}}));
  host_.reach("ready");
  viewer_.reach("ready");
  EXPECT_TRUE(host_.quit());
  EXPECT_TRUE(viewer_.quit());
}

TEST_F(Session, one_person_types_on_the_computer_of_another) {
  platform::WatcherWindow window(screen_.display());
  const std::string session = agree_to_session(viewer_, host_).id;
  ASSERT_TRUE(viewer_.next_picture(session, 20s));
  const std::string typed = "Grüße, мир 漢字";
  EXPECT_TRUE(viewer_.input(session, json::object({{"kind", "text"}, {"text", typed}})));
  EXPECT_EQ(window.wait_for_text(typed.size()), typed);
  EXPECT_TRUE(viewer_.input(session, json::object({{"kind", "key"}, {"usage", 225}, {"down", true}})));
  window.events_until([](const auto& events) { return !events.empty() && events.back() == "key Shift_L"; });
  EXPECT_EQ(window.held_down().size(), 1u);
  EXPECT_TRUE(viewer_.quit());
  window.events_until([](const auto& events) { return events.back() == "key release Shift_L"; });
  EXPECT_THAT(window.held_down(), testing::IsEmpty());
  EXPECT_TRUE(host_.quit());
}

}  // namespace
}  // namespace zelto::test
