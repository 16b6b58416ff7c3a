#include <gmock/gmock.h>

#include <algorithm>
#include <csignal>
#include <future>

#include "base/text.hpp"
#include "peer/session/played_session_test.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "session/connection/viewer_choices.hpp"
#include "session/requests/input_delivery.hpp"
#include "session/view/status_snapshot.hpp"
#include "support/eventually.hpp"
#include "support/own_network.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;
namespace input = wire::input;

/// A viewer whose person types and points on the host's screen.
class RemoteHands : public testing::Test {
protected:
  explicit RemoteHands(const session::Decision& grants = {.control = true}) : session_(grants) {}

  /// Gives the new connection once the other one is gone.
  PlayedSession::Ends connect(PlayedSession::Ends* replaced = nullptr) {
    auto ends = session_.connect(replaced);
    EXPECT_TRUE(session_.next_picture());
    if (replaced != nullptr) {
      session_.reason_of_end(replaced->host);
      session_.reason_of_end(replaced->viewer);
    }
    return ends;
  }

  /// Ends a new connection before it took over.
  void give_up(PlayedSession::Ends& ends) const {
    for (PlayedConnection* end : {&ends.host, &ends.viewer}) {
      end->flags.hold_end.set(true);
      end->flags.stop.raise();
    }
    session_.reason_of_end(ends.host);
    session_.reason_of_end(ends.viewer);
  }

  /// What the application is told: "posted", "refused" or a sentence.
  std::string give(wire::InputEvent event) const { return give(session_.viewer, std::move(event)); }
  std::string give(const PlayedEngine& viewer, wire::InputEvent event) const {
    try {
      return session_.run(deliver(viewer.core, viewer.session->facts.peer_id, std::move(event)));
    } catch (const EngineError& error) {
      return error.what();
    }
  }

  /// What the host holds down, once it is this or time is up.
  std::vector<std::string> wait_for_held(const std::vector<std::string>& wanted) const {
    std::vector<std::string> held;
    test::eventually([&] { return (held = window_.held_down()) == wanted; }, 5s);
    return held;
  }

  PlayedSession session_;
  platform::WatcherWindow window_{session_.screen->display()};

private:
  static async::Awaitable<std::string> deliver(session::EngineCore core, Uuid session, wire::InputEvent event) {
    try {
      co_return co_await session::deliver_input(core, session, std::move(event)) ? "posted" : "refused";
    } catch (const EngineError& error) {
      co_return error.what();
    }
  }
};

input::Text text(std::string_view text) {
  return {SecretText(text)};
}

TEST_F(RemoteHands, type_and_point_in_order) {
  connect();
  const std::string typed = "Straße, Жук, 漢字 1";
  EXPECT_EQ(give(text(typed)), "posted");
  EXPECT_EQ(window_.wait_for_text(typed.size()), typed);
  window_.events_until([](const auto& events) { return !events.empty() && events.back() == "key release 1"; });
  window_.forget();

  const wire::InputEvent events[] = {input::Position{0, 0},         input::ButtonClick{1, true, 1},
                                     input::Position{65535, 65535}, input::ButtonClick{1, false, 1},
                                     input::Wheel{0, -120},         input::Key{224, true},
                                     input::Key{6, true},           input::Key{6, false},
                                     input::Key{224, false}};
  for (const auto& event : events) EXPECT_EQ(give(event), "posted");
  EXPECT_THAT(window_.wait_for_events(10),
              ElementsAre("pointer 0,0", "button 1 at 0,0", "pointer 1279,799", "button release 1 at 1279,799",
                          "button 5 at 1279,799", "button release 5 at 1279,799", "key Control_L", "key c",
                          "key release c", "key release Control_L"));
}

TEST_F(RemoteHands, keep_a_key_down_while_another_connection_takes_over) {
  auto first = connect();
  give(input::Key{225, true});
  ASSERT_THAT(window_.wait_for_events(1), ElementsAre("key Shift_L"));
  auto second = connect(&first);
  give(input::Key{4, true});
  give(input::Key{4, false});
  EXPECT_EQ(give(input::ReleaseAll{}), "posted");
  EXPECT_THAT(window_.wait_for_events(4), ElementsAre("key Shift_L", "key A", "key release A", "key release Shift_L"));
}

TEST_F(RemoteHands, finish_a_text_while_another_connection_takes_over) {
  auto first = connect();
  platform::WatcherWindow busy(session_.screen->display(), {.answers_pings = false});  // typing takes long there
  std::string long_text;
  for (char32_t letter = 0x400; letter < 0x500; ++letter) append_character(long_text, letter);
  auto told = std::async(std::launch::async, [&] { return give(text(long_text)); });
  busy.wait_for_events(1);
  auto second = session_.connect(&first);
  for (std::uint32_t color = 0; told.wait_for(10ms) != std::future_status::ready;)
    busy.paint({0, 0, 1280, 800}, ++color);
  EXPECT_EQ(told.get(), "posted");
  // On a busy computer the program may look up a key when it already stands for a later letter.
  EXPECT_EQ(busy.wait_for_text(long_text.size()).size(), long_text.size());
}

TEST_F(RemoteHands, let_go_when_the_session_ends_in_the_middle_of_a_text) {
  connect();
  give(input::Key{224, true});
  window_.wait_for_events(1);
  const std::string long_text(2000, 'a');
  std::jthread typing([&] { give(text(long_text)); });
  window_.events_until([](const auto& events) { return events.size() > 20; });
  session_.host.session->end();
  EXPECT_TRUE(session_.run(session_.host.core.unfinished.done_within(10s)));
  EXPECT_THAT(window_.held_down(), IsEmpty());
  EXPECT_LT(window_.wait_for_text(1).size(), long_text.size());
  session_.viewer.session->end();
}

TEST_F(RemoteHands, let_go_and_point_also_where_the_desktop_hung) {
  connect();
  give(input::Key{224, true});
  window_.wait_for_events(1);
  ::kill(session_.screen->process(), SIGSTOP);
  for (int i = 0; i < 64; ++i) give(input::Wheel{0, 120});  // no more are sent without an answer
  give(input::Position{65535, 65535});
  give(input::Key{224, false});
  std::this_thread::sleep_for(2100ms);
  ::kill(session_.screen->process(), SIGCONT);
  EXPECT_THAT(wait_for_held({}), IsEmpty());
  const std::string last = "pointer 1279,799";
  EXPECT_THAT(window_.events_until([&](const auto& events) { return std::ranges::count(events, last) > 0; }),
              Contains(last));
}

TEST_F(RemoteHands, let_go_however_much_was_done_while_the_desktop_hung) {
  connect();
  give(input::Key{224, true});
  window_.wait_for_events(1);
  ::kill(session_.screen->process(), SIGSTOP);
  while (give(input::Wheel{0, 120}) == "posted") {
  }
  EXPECT_EQ(give(input::Key{224, false}), "posted");
  ::kill(session_.screen->process(), SIGCONT);
  EXPECT_THAT(wait_for_held({}), IsEmpty());
}

TEST_F(RemoteHands, see_what_the_pointer_is_for) {
  auto first = connect();
  const auto is_shown = [&](const std::string& shape) {
    return test::eventually([&] {
      return session_.run(session::build_remote_status(session_.viewer.core)).sessions.at(0).cursor_shape == shape;
    });
  };
  window_.set_cursor("xterm");
  give(input::Position{100, 100});
  EXPECT_TRUE(is_shown("ibeam"));
  window_.set_cursor("watch");
  EXPECT_TRUE(is_shown("wait"));
  window_.set_cursor("left_ptr");
  auto second = connect(&first);
  EXPECT_TRUE(is_shown("arrow"));
}

TEST_F(RemoteHands, ask_for_what_the_host_offers) {
  connect();
  EXPECT_EQ(give(input::Action{"meet:ab12-cd34-ef56"}), "posted");
  for (const char* const action : {"dance", "lock:now", "meet:AB12-cd34-ef56", "meet"}) {
    EXPECT_EQ(give(input::Action{action}), "This action is not available on the remote computer") << action;
  }
  std::optional<std::pair<Uuid, std::string>> offer;
  for (int i = 0; i < 100 && !offer; ++i) {
    std::this_thread::sleep_for(50ms);
    offer = session_.run(session::build_remote_status(session_.host.core)).meeting_offer;
  }
  ASSERT_TRUE(offer);
  EXPECT_EQ(offer->second, "ab12-cd34-ef56");
}

struct OwnNetwork {
  OwnNetwork() { test::enter_own_network(); }
};

class HandsOnABadLine : OwnNetwork, public RemoteHands {};

TEST_F(HandsOnABadLine, repeat_no_key_without_end) {
  const auto ends = connect();
  give(input::Key{42, true});
  std::this_thread::sleep_for(2500ms);
  EXPECT_THAT(window_.held_down(), SizeIs(1)) << "the person holds it";
  test::cut_present_connections();
  give(input::Key{42, false});
  EXPECT_THAT(wait_for_held({}), IsEmpty());
  EXPECT_FALSE(ends.host.flags.done.is_raised());
}

TEST_F(HandsOnABadLine, repeat_no_key_without_end_after_another_connection_took_over) {
  auto first = connect();
  give(input::Key{4, true});
  const auto second = connect(&first);
  window_.forget();
  EXPECT_THAT(window_.wait_for_text(3), StartsWith("aaa")) << "the person holds it";
  test::cut_present_connections();
  give(input::Key{4, false});
  EXPECT_THAT(wait_for_held({}), IsEmpty());
  EXPECT_FALSE(second.host.flags.done.is_raised());
}

TEST_F(HandsOnABadLine, repeat_no_key_without_end_after_another_connection_was_given_up) {
  const auto first = connect();
  {
    PlayedSession::Ends nobody;  // the first one goes on
    auto second = session_.connect(&nobody);
    do {
      give(input::Key{4, false});
      give(input::Key{4, true});
      std::this_thread::sleep_for(100ms);  // what is still on its way would go with the connection
    } while (window_.held_down().empty());
    give_up(second);
  }
  window_.forget();
  EXPECT_THAT(window_.wait_for_text(3), StartsWith("aaa")) << "the person holds it";
  test::cut_present_connections();
  give(input::Key{4, false});
  EXPECT_THAT(wait_for_held({}), IsEmpty());
  EXPECT_FALSE(first.host.flags.done.is_raised());
}

TEST_F(HandsOnABadLine, hold_what_the_person_holds) {
  auto first = connect();
  give(input::ButtonClick{1, true, 1});
  window_.wait_for_events(1);
  const std::vector<std::string> dragging = window_.held_down();
  give(input::Key{225, true});
  window_.wait_for_events(2);
  test::cut_present_connections();
  give(input::Key{225, false});
  auto second = session_.connect(&first);
  EXPECT_EQ(wait_for_held(dragging), dragging);
  EXPECT_EQ(give(text("a")), "posted");
  EXPECT_EQ(window_.held_down(), dragging);
  EXPECT_FALSE(second.host.flags.done.is_raised());
}

/// The host has two displays.
class HandsOnTwoDisplays : public RemoteHands {
protected:
  HandsOnTwoDisplays() : RemoteHands({.source = "dxgi:0:0:left", .control = true}) {
    session_.screen->set_monitors({left_, right_});
  }

  /// Points until the pointer gets there.
  bool comes_to(const PlayedEngine& viewer, const std::string& place) {
    std::vector<std::string> events;
    for (const Instant end = SteadyClock::now() + 5s; SteadyClock::now() < end; std::this_thread::sleep_for(10ms)) {
      give(viewer, input::Position{0, 0});
      events = window_.events_until([](const auto&) { return true; });
      if (!events.empty() && events.back() == place) return true;
    }
    return false;
  }

  const platform::VirtualServer::Monitor left_{"left", {0, 0, 640, 800}}, right_{"right", {640, 0, 640, 800}};
};

TEST_F(HandsOnTwoDisplays, reach_the_chosen_one) {
  auto first = connect();
  EXPECT_EQ(give(input::SelectDisplay{1}), "posted");
  EXPECT_EQ(give(input::SelectDisplay{7}), "This display is not available");
  give(input::Position{0, 0});
  EXPECT_THAT(window_.wait_for_events(1), ElementsAre("pointer 640,0"));
  window_.forget();

  EXPECT_EQ(give(input::SelectDisplay{2}), "posted") << "all of them";
  auto second = connect(&first);
  give(input::Position{0, 0});
  EXPECT_THAT(window_.wait_for_events(1), ElementsAre("pointer 0,0")) << "also over another connection";
  EXPECT_EQ(give(input::SelectDisplay{0}), "posted");
}

TEST_F(HandsOnTwoDisplays, reach_what_a_colleague_sees) {
  connect();
  PlayedSession colleague(session_, {.source = "dxgi:0:0:left", .control = true});
  colleague.connect();
  ASSERT_TRUE(colleague.next_picture());
  EXPECT_EQ(give(colleague.viewer, input::SelectDisplay{1}), "This display is not available");
  for (const auto& [display, place] : {std::pair{1, "pointer 640,0"}, {0, "pointer 0,0"}}) {
    EXPECT_EQ(give(input::SelectDisplay{static_cast<std::uint16_t>(display)}), "posted");
    EXPECT_TRUE(comes_to(colleague.viewer, place)) << place;
  }
}

TEST_F(HandsOnTwoDisplays, reach_what_is_seen_while_the_chosen_one_is_unplugged) {
  const platform::VirtualServer::Monitor lid{"lid", {0, 0, 400, 300}};
  connect();
  PlayedSession colleague(session_, {.source = "dxgi:0:0:left", .control = true});
  colleague.connect();
  ASSERT_TRUE(colleague.next_picture());
  // On a slow path the pictures are smaller than the display.
  const auto comes_to_show = [](PlayedSession& session, const platform::Rectangle& display) {
    while (const auto picture = session.next_picture()) {
      std::uint32_t width = 0, height = 0;
      std::memcpy(&width, picture->data() + 4, sizeof(width));
      std::memcpy(&height, picture->data() + 8, sizeof(height));
      if ((width < height) == (display.width < display.height)) return true;
    }
    return false;
  };
  const auto shows_pointer = [&](const platform::Rectangle& area) {
    constexpr std::uint32_t red = 0xba2034;
    return test::eventually([&] { return std::ranges::count(session_.screen->shown(area), red) > 0; });
  };
  EXPECT_EQ(give(input::SelectDisplay{1}), "posted");
  EXPECT_EQ(give(input::Action{"pointer:32768,32768"}), "posted");
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 640,0"));
  EXPECT_TRUE(shows_pointer(right_.area));

  session_.screen->set_monitors({lid});
  EXPECT_TRUE(comes_to_show(session_, lid.area) && comes_to_show(colleague, lid.area));
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 0,0") && comes_to(colleague.viewer, "pointer 0,0"));
  EXPECT_TRUE(shows_pointer(lid.area));
  EXPECT_EQ(give(input::SelectDisplay{1}), "posted") << "still away";
  EXPECT_EQ(give(input::Position{0, 0}), "posted");

  session_.screen->set_monitors({left_, right_});
  EXPECT_TRUE(comes_to_show(session_, right_.area) && comes_to_show(colleague, right_.area));
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 640,0") && comes_to(colleague.viewer, "pointer 640,0"));
  EXPECT_TRUE(shows_pointer(right_.area));
}

TEST_F(HandsOnTwoDisplays, reach_the_chosen_one_also_when_others_went) {
  const platform::VirtualServer::Monitor middle{"middle", {640, 0, 360, 800}}, far{"far", {1000, 0, 280, 800}};
  session_.screen->set_monitors({left_, middle, far});
  auto first = connect();
  EXPECT_EQ(give(input::SelectDisplay{2}), "posted");
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 1000,0"));
  session_.screen->set_monitors({middle, far});
  auto second = connect(&first);
  window_.forget();
  give(input::Position{0, 0});
  EXPECT_THAT(window_.wait_for_events(1), ElementsAre("pointer 1000,0"));
}

TEST_F(HandsOnTwoDisplays, reach_what_is_seen_when_the_chosen_one_is_back_much_later) {
  auto first = connect();
  EXPECT_EQ(give(input::SelectDisplay{1}), "posted");
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 640,0"));
  session_.screen->set_monitors({left_});
  auto second = connect(&first);
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 0,0"));
  session_.screen->set_monitors({left_, right_});
  auto third = connect(&second);
  EXPECT_EQ(session_.run(session::build_remote_status(session_.viewer.core)).sessions.at(0).display, 0);
  window_.forget();
  give(input::Position{65535, 0});
  EXPECT_THAT(window_.wait_for_events(1), ElementsAre("pointer 639,0"));
}

TEST_F(HandsOnTwoDisplays, reach_what_is_seen_after_a_new_connection_was_given_up) {
  const auto first = connect();
  session_.screen->set_monitors({right_});
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 640,0"));
  const auto choices = session_.host.session->part<session::ViewerChoices>();
  PlayedSession::Ends nobody;  // the first one goes on
  auto second = session_.connect(&nobody);
  for (auto displays = choices->display.values(); session_.run(async::take(displays)).id != "dxgi:0:0:right";) {
  }
  give_up(second);
  give(input::Position{65535, 0});
  window_.forget();
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 640,0"));
}

TEST_F(HandsOnTwoDisplays, go_on_dragging_while_one_comes_and_goes) {
  auto first = connect();
  EXPECT_EQ(give(input::SelectDisplay{1}), "posted");
  give(input::Key{225, true});
  give(input::ButtonClick{1, true, 1});
  window_.wait_for_events(2);
  const std::vector<std::string> dragging = window_.held_down();
  ASSERT_THAT(dragging, SizeIs(2));
  session_.screen->set_monitors({left_});
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 0,0"));
  auto second = connect(&first);
  session_.screen->set_monitors({left_, right_});
  auto third = connect(&second);
  EXPECT_EQ(give(input::SelectDisplay{1}), "posted");
  EXPECT_TRUE(comes_to(session_.viewer, "pointer 640,0"));
  EXPECT_EQ(window_.held_down(), dragging);
}

class BoundHands : public RemoteHands {
protected:
  BoundHands() : RemoteHands({}) {}
};

TEST_F(BoundHands, reach_nothing) {
  auto ends = connect();
  EXPECT_EQ(give(text("a")), "refused");
  EXPECT_EQ(give(input::Action{"lock"}), "refused");
  EXPECT_EQ(give(input::Action{"quality:speed"}), "posted");
  EXPECT_THAT(window_.held_down(), IsEmpty());
  EXPECT_FALSE(ends.host.flags.done.is_raised());
}

}  // namespace
}  // namespace zelto::peer
