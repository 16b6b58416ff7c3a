/*
 * Runs whole sessions between two signed-in computers and checks them from outside: by the
 * pictures that reach the viewer, by what a window on the host's screen receives, by the colors
 * shown there and by the films left on disk. Most tests agree to a session and wait for its first
 * picture before they send input, draw or record. Much of the checking is about endings, since a
 * key held down, a pointer or a recording must not be left behind when either side quits or
 * crashes.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <thread>

#include "base/error.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "support/eventually.hpp"
#include "support/local_services.hpp"
#include "support/played_film.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;

/// Two computers at the local services: one with a screen, and one whose person wants to see it.
class Session : public TestHome {
protected:
  // The services and the screen come first because both computers need them from their start.
  // Members are destroyed in reverse order, so they also outlast the computers.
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

TEST_F(Session, is_not_awaited_any_more_when_the_viewer_quits) {
  viewer_.call("remote_request", json::object({{"host", host_.number()}}));
  // The request has to be seen at the host first; otherwise "ready" below could be the state from
  // before it arrived.
  host_.reach("incoming");
  EXPECT_TRUE(viewer_.quit());
  host_.reach("ready");
}

TEST_F(Session, is_not_awaited_any_more_when_the_host_goes_offline_instead_of_answering) {
  viewer_.call("remote_request", json::object({{"host", host_.number()}}));
  host_.reach("incoming");
  host_.call("remote_disconnect");
  viewer_.reach("ready");
}

TEST_F(Session, one_person_types_on_the_computer_of_another) {
  platform::WatcherWindow window(screen_.display());
  const std::string session = agree_to_session(viewer_, host_).id;
  ASSERT_TRUE(viewer_.next_picture(session, 20s));
  const std::string typed = "Grüße, мир 漢字";
  EXPECT_TRUE(viewer_.input(session, json::object({{"kind", "text"}, {"text", typed}})));
  // The size counts UTF-8 bytes, 22 for these 13 characters, so the wait covers the last character
  // too.
  EXPECT_EQ(window.wait_for_text(typed.size()), typed);
  // Usage 225 is the left Shift key. No message for its release follows, so the release seen below
  // has to come from the end of the session.
  EXPECT_TRUE(viewer_.input(session, json::object({{"kind", "key"}, {"usage", 225}, {"down", true}})));
  window.events_until([](const auto& events) { return !events.empty() && events.back() == "key Shift_L"; });
  EXPECT_EQ(window.held_down().size(), 1u);
  EXPECT_TRUE(viewer_.quit());
  window.events_until([](const auto& events) { return events.back() == "key release Shift_L"; });
  EXPECT_THAT(window.held_down(), testing::IsEmpty());
  EXPECT_TRUE(host_.quit());
}

/// The viewer holds a key when the host's application ends without a word to its engine.
class HeldKey : public Session {
protected:
  HeldKey() {
    const std::string session = agree_to_session(viewer_, host_).id;
    EXPECT_TRUE(viewer_.next_picture(session, 20s));
    EXPECT_TRUE(viewer_.input(session, json::object({{"kind", "key"}, {"usage", 4}, {"down", true}})));
    // One press was sent, so three letters can only come from the key repeating while it is held.
    // That proves it is down before a test begins.
    EXPECT_THAT(window_.wait_for_text(3), testing::StartsWith("aaa"));
  }

  platform::WatcherWindow window_{screen_.display()};
};

TEST_F(HeldKey, comes_up_with_the_end_of_the_process) {
  host_.return_from_main();
  EXPECT_THAT(window_.held_down(), testing::IsEmpty());
}

TEST_F(HeldKey, comes_up_when_the_application_is_back_after_a_crash) {
  ::kill(host_.id(), SIGKILL);
  // The same folder and screen make this the same computer again. The keys are looked at once and
  // without waiting, so they must be up by the time it is constructed.
  const SignedInComputer again(home_ / "host", "Workshop", "pia@example.com", screen_.display());
  EXPECT_THAT(window_.held_down(), testing::IsEmpty());
}

TEST_F(Session, is_kept_as_a_film) {
  platform::WatcherWindow window(screen_.display());
  std::string session = agree_to_session(viewer_, host_).id;
  // Turns a refusal into its text, so that each case below can compare one string. The session is
  // captured by reference, and later calls use the new one after it is assigned again.
  const auto ask = [&](std::string_view command, const std::filesystem::path& path) {
    try {
      viewer_.call(command, json::object({{"session", session}, {"path", path.string()}}));
      return std::string("fine");
    } catch (const EngineError& refusal) {
      return std::string(refusal.what());
    }
  };
  const auto wait_until = [&](std::string_view phase, const char* member = "recording") {
    json::Value shown;
    for (const Instant end = SteadyClock::now() + 20s; SteadyClock::now() < end; std::this_thread::sleep_for(20ms)) {
      shown = viewer_.status();
      // A busy computer may lose some of the video.
      if (shown[member]["phase"].text().value_or("").starts_with(phase)) return shown;
    }
    ADD_FAILURE() << "not " << phase << " but " << json::write(shown[member]).view();
    return shown;
  };
  const auto wait_until_allowed = [&] {
    eventually([&] { return viewer_.call("remote_record_may_start", json::object({{"session", session}})) == true; });
  };
  ASSERT_TRUE(viewer_.next_picture(session, 20s));
  wait_until_allowed();
  EXPECT_EQ(ask("remote_record_stop", {}), "There is no recording to stop");
  // A relative path, an existing folder and then a wrong ending are tried. The first two are
  // refused by the call itself, while the ending is accepted there and shows up as an error in the
  // status.
  EXPECT_EQ(ask("remote_record_start", "visit.mp4"), "Choose where to save the recording");
  EXPECT_EQ(ask("remote_record_start", home_), "Choose a new filename for the recording");
  EXPECT_EQ(ask("remote_record_start", home_ / "visit.mov"), "fine");
  EXPECT_EQ(wait_until("error")["recording"]["message"].text(), "Choose a filename ending in .mp4");

  const auto since = [](Instant moment) { return std::chrono::duration<double>(SteadyClock::now() - moment).count(); };
  EXPECT_EQ(ask("remote_record_start", home_ / "visit.MP4"), "fine");
  wait_until("recording");  // though the screen stands still
  const Instant began = SteadyClock::now();
  // The recording to visit.MP4 is running, so a second start is refused.
  EXPECT_EQ(ask("remote_record_start", home_ / "more.mp4"), "Recording permission expired");
  for (int step = 0; step < 40; ++step) {
    // The colors run from 0 to 195, which keeps every step apart from the white painted at the
    // end.
    window.paint({0, 0, 1280, 800}, step * 5);
    std::this_thread::sleep_for(50ms);
  }
  window.paint({0, 0, 1280, 800}, 0xffffff);
  // Taken before the wait and the stop, so the film must cover at least this time. The time taken
  // after the stop is the upper bound, and both get some slack.
  const double shortest = since(began);
  const auto is_white = [](const auto& picture) {
    return picture && picture->record[picture->record.size() / 2] > 240;
  };
  // White at the viewer shows that the last painting has arrived, so the stop does not cut off the
  // end. The loop gives up after 20 seconds.
  while (!is_white(viewer_.next_picture(session)) && since(began) < 20) {
  }
  EXPECT_EQ(ask("remote_record_stop", {}), "fine");
  const double longest = since(began);
  double recorded = 0;  // there are several files when the computer is busy and the host sends smaller pictures
  const json::Value parts = wait_until("saved")["recording_parts"];
  for (const json::Value& part : *parts.array()) {
    const PlayedFilm film(*part.text());
    EXPECT_EQ(film.complaints, "");
    EXPECT_GT(film.pictures, 0);
    recorded += film.seconds;
  }
  EXPECT_GT(recorded, shortest - 0.2);
  EXPECT_LT(recorded, longest + 1);
  // However many parts there are, the first one keeps the chosen filename.
  EXPECT_EQ(parts.array()->front().text(), (home_ / "visit.MP4").string());

  EXPECT_EQ(ask("remote_record_start", home_ / "closed.mp4"), "fine");
  wait_until("recording");
  viewer_.call("remote_close", json::object({{"session", session}}));
  // Closing the session ends the recording without a stop. Its outcome then stands under another
  // member of the status, because the session it belonged to is gone.
  wait_until("saved", "previous_recording");
  EXPECT_EQ(PlayedFilm(home_ / "closed.mp4").complaints, "");

  host_.reach("ready");
  session = agree_to_session(viewer_, host_).id;
  ASSERT_TRUE(viewer_.next_picture(session, 20s));
  wait_until_allowed();
  EXPECT_EQ(ask("remote_record_start", home_ / "last.mp4"), "fine");
  wait_until("recording");
  EXPECT_TRUE(viewer_.quit());
  // The viewer has quit and has no status to ask, so the file itself must be complete as soon as
  // quit() returns.
  const PlayedFilm last(home_ / "last.mp4");
  EXPECT_GT(last.pictures, 0);
  EXPECT_EQ(last.complaints, "");
}

TEST_F(Session, one_person_draws_and_points_on_the_screen_of_another) {
  platform::WatcherWindow window(screen_.display());
  const std::string session = agree_to_session(viewer_, host_).id;
  ASSERT_TRUE(viewer_.next_picture(session, 20s));
  // The center is 640,400, which is where 32768 of 65535 falls in both directions on a screen of
  // 1280 by 800. The stroke and the pointer both pass through it.
  const platform::Rectangle middle{600, 350, 80, 100};
  // More than 50 pixels of exactly this color are needed, so a few stray ones do not count.
  const auto shows = [&](std::uint32_t color) { return std::ranges::count(screen_.shown(middle), color) > 50; };
  const auto comes_to_show = [&](std::uint32_t color, bool wanted) {
    return eventually([&] { return shows(color) == wanted; });
  };
  const auto message = json::read<json::Value>(
      R"({"kind":"stroke","id":1,"tool":"pen","color":3,"width":4,"points":[[0,32768],[65535,32768]],"done":true})");
  EXPECT_EQ(viewer_.call("remote_draw", json::object({{"session", session}, {"message", message}})), true);
  EXPECT_TRUE(comes_to_show(0x1e7bff, true));
  const auto point = [&](std::string_view place) {
    return viewer_.input(session, json::object({{"kind", "action"}, {"name", place}}));
  };
  EXPECT_TRUE(point("pointer:32768,32768"));
  EXPECT_TRUE(comes_to_show(0xba2034, true));
  // The click goes to the spot where the pointer is drawn. The window below must still receive it,
  // so what is drawn on top may not swallow input.
  for (const auto& event : {json::object({{"kind", "pointer"}, {"x", 32768}, {"y", 32768}}),
                            json::object({{"kind", "button"}, {"button", 1}, {"down", true}}),
                            json::object({{"kind", "button"}, {"button", 1}, {"down", false}})}) {
    EXPECT_TRUE(viewer_.input(session, event));
  }
  EXPECT_THAT(window.wait_for_events(3), testing::Contains(testing::StartsWith("button 1 at")));
  EXPECT_TRUE(comes_to_show(0x1e7bff, false)) << "the drawing fades away";
  // The pointer must still be there when the stroke has faded, as only a message without a place
  // takes it away.
  EXPECT_TRUE(shows(0xba2034));
  EXPECT_TRUE(point("pointer"));
  EXPECT_TRUE(comes_to_show(0xba2034, false));
  // The pointer is shown once more so that there is something for the end of the session to
  // remove.
  EXPECT_TRUE(point("pointer:32768,32768"));
  EXPECT_TRUE(comes_to_show(0xba2034, true));
  EXPECT_TRUE(viewer_.quit());
  EXPECT_TRUE(comes_to_show(0xba2034, false)) << "with the session";
  EXPECT_TRUE(host_.quit());
}

}  // namespace
}  // namespace zelto::test
