#include <gmock/gmock.h>

#include <fstream>

#include "account/connection_prefs.hpp"
#include "peer/session/played_session_test.hpp"
#include "platform/log.hpp"
#include "platform/scripted/watcher_window.hpp"
#include "session/connection/viewer_choices.hpp"
#include "session/view/status_snapshot.hpp"
#include "support/own_network.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;

struct Shown {
  std::uint32_t width;
  std::uint32_t height;
  std::uint32_t middle;  // red, green and blue of the pixel there
};

Shown shown_on(const ByteBlock& picture) {
  const BytesView bytes(picture.data(), picture.size());
  std::uint32_t size[3];
  std::memcpy(size, bytes.data() + 4, sizeof(size));
  const std::uint8_t* const pixel = bytes.data() + 32 + size[1] / 2 * size[2] + size[0] / 2 * 4;
  return {size[0], size[1], static_cast<std::uint32_t>(pixel[0] << 16 | pixel[1] << 8 | pixel[2])};
}

bool is_reddish(const Shown& shown) {
  return (shown.middle >> 16) > 200 && (shown.middle & 0xffff) < 0x4040;
}

TEST(PeerSession, shows_the_host_to_the_viewer) {
  PlayedSession session({.control = true, .clipboard = true, .files = true});
  auto ends = session.connect();
  const auto first = session.next_picture();
  ASSERT_TRUE(first);
  EXPECT_EQ(shown_on(*first).width, 1280u);
  EXPECT_EQ(shown_on(*first).height, 800u);

  platform::WatcherWindow window(session.screen->display());
  window.paint({0, 0, 1280, 800}, 0xff0000);
  bool is_red = false;
  for (int pictures = 0; !is_red && pictures < 100; ++pictures) is_red = is_reddish(shown_on(*session.next_picture()));
  EXPECT_TRUE(is_red);

  const session::EngineStatus status = session.run(session::build_remote_status(session.viewer.core));
  const session::SessionSnapshot& shown = status.sessions.at(0);
  EXPECT_EQ(shown.phase, session::Phase::active);
  EXPECT_TRUE(shown.control && shown.clipboard && shown.files && !shown.recording_permitted && !shown.control_pending);
  EXPECT_GT(shown.received, 0u);
  EXPECT_THAT(shown.host_actions, Contains("lock"));
  EXPECT_THAT(shown.peer_features, Contains("vidle"));

  const session::EngineStatus host = session.run(session::build_remote_status(session.host.core));
  EXPECT_EQ(host.phase, session::Phase::active);
  EXPECT_EQ(host.message, "Sharing selected source · H264 · encrypted keyboard and mouse enabled");

  const auto record = [&] {
    session.viewer.core.recordings->start_session_recording(session.viewer.session->facts.peer_id,
                                                            session.viewer.core.data_dir / "film", {});
  };
  EXPECT_THROW(record(), EngineError) << "the host has not allowed it";

  ends.host.flags.stop.raise();
  EXPECT_EQ(session.reason_of_end(ends.host), "");
  EXPECT_EQ(session.reason_of_end(ends.viewer), "The other computer has left the session");
}

TEST(PeerSession, lets_the_application_decode_though_the_screen_stands_still) {
  PlayedSession session;
  session.connect();
  ASSERT_TRUE(session.next_picture());
  std::uint64_t last = 0;
  for (const bool compressed : {true, false, true, false}) {
    const auto record = session.next_picture(10s, compressed);
    ASSERT_TRUE(record);
    EXPECT_EQ(as_text(BytesView(record->data(), 4)), compressed ? "ZRH1" : "ZRF2");
    if (compressed) EXPECT_EQ(record->data()[4], 1) << "it begins with a key frame";
    const std::uint64_t sequence = session::record_sequence(*record).value();
    EXPECT_GT(sequence, last);
    last = sequence;
  }
}

TEST(PeerSession, gives_packets_without_a_gap_once_the_application_decodes) {
  PlayedSession session;
  session.connect();
  platform::WatcherWindow window(session.screen->display());
  const std::jthread painter([&](const std::stop_token& stop) {
    for (std::uint32_t shade = 0; !stop.stop_requested(); std::this_thread::sleep_for(5ms)) {
      window.paint({0, 0, 1280, 800}, 0x10101 * (++shade % 256));
    }
  });
  for (int round = 0; round < 8; ++round) {
    ASSERT_TRUE(session.next_picture());
    for (int packets = 0; packets < 5;) {
      const auto record = session.next_picture(10s, true);
      ASSERT_TRUE(record);
      const bool is_packet = as_text(BytesView(record->data(), 4)) == "ZRH1";
      ASSERT_TRUE(is_packet || packets == 0) << "a decoded picture took the place of a packet";
      if (is_packet && packets++ == 0) EXPECT_EQ(record->data()[4], 1) << "it begins with a key frame";
    }
  }
}

TEST(PeerSession, goes_on_with_another_connection) {
  PlayedSession session;
  auto first = session.connect();
  const auto shown = session.next_picture();
  ASSERT_TRUE(shown);
  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.host), "");
  EXPECT_EQ(session.reason_of_end(first.viewer), "");
  const auto next = session.next_picture();
  ASSERT_TRUE(next);
  EXPECT_GT(session::record_sequence(*next).value(), session::record_sequence(*shown).value());
  EXPECT_TRUE(session.host.session->may_continue() && session.viewer.session->may_continue());
  EXPECT_FALSE(second.host.flags.done.is_raised() || second.viewer.flags.done.is_raised());
}

/// Connects the two once more, and gives that up after the new connection has taken over.
void fail_to_renew(PlayedSession& session, PlayedSession::Ends& first) {
  for (PlayedConnection* end : {&first.host, &first.viewer}) end->flags.hold_end.set(true);
  PlayedSession::Ends stand_in;  // ends in place of the first connection, which has to go on
  auto second = session.connect(&stand_in);
  while (!stand_in.viewer.flags.stop.is_raised()) std::this_thread::yield();
  for (PlayedConnection* end : {&second.host, &second.viewer}) {
    end->flags.hold_end.set(true);
    end->flags.stop.raise();
    session.reason_of_end(*end);
  }
  for (PlayedConnection* end : {&first.host, &first.viewer}) end->flags.hold_end.set(false);
}

TEST(PeerSession, shows_the_screen_again_when_the_next_connection_was_given_up) {
  PlayedSession session;
  auto first = session.connect();
  ASSERT_TRUE(session.next_picture());
  fail_to_renew(session, first);
  platform::WatcherWindow window(session.screen->display());
  window.paint({0, 0, 1280, 800}, 0xff0000);
  bool is_red = false;
  while (!is_red) {
    const auto picture = session.next_picture(5s);
    ASSERT_TRUE(picture);
    is_red = is_reddish(shown_on(*picture));
  }
}

TEST(PeerSession, is_recorded_on_when_the_next_connection_was_given_up) {
  PlayedSession session({.recording = true});
  auto first = session.connect();
  ASSERT_TRUE(session.next_picture());
  async::Cell<std::shared_ptr<session::ReceivedVideo>> recorded{nullptr};  // the connection of the last picture
  session.viewer.core.recordings->start_session_recording(
      session.viewer.session->facts.peer_id, session.viewer.core.data_dir / "film",
      [recorded](session::RecordingJob job) mutable -> async::Awaitable<> {
        while (const auto frame = co_await job.frames.receive()) recorded.set(frame->video);
      });
  const auto soon = [](auto condition) {
    for (int i = 0; i < 1000 && !condition(); ++i) std::this_thread::sleep_for(10ms);
    return condition();
  };
  ASSERT_TRUE(soon([&] { return recorded.get() != nullptr; }));
  const auto video = recorded.get();
  fail_to_renew(session, first);
  recorded.set(nullptr);
  platform::WatcherWindow window(session.screen->display());
  window.paint({0, 0, 1280, 800}, 0xff0000);
  EXPECT_TRUE(soon([&] { return recorded.get() == video; })) << "the film stands still";
}

TEST(PeerSession, is_renewed_again_while_an_earlier_connection_still_ends) {
  PlayedSession session;
  auto first = session.connect();
  ASSERT_TRUE(session.next_picture());
  auto second = session.connect(&first);
  while (!first.viewer.flags.stop.is_raised()) std::this_thread::yield();
  auto third = session.connect(&second);
  for (auto* ended : {&first, &second}) {
    EXPECT_EQ(session.reason_of_end(ended->host), "");
    EXPECT_EQ(session.reason_of_end(ended->viewer), "");
  }
  EXPECT_FALSE(third.host.flags.done.is_raised() || third.viewer.flags.done.is_raised());
}

TEST(PeerSession, shows_a_colleague_what_the_viewer_sees) {
  PlayedSession session;
  auto first = session.connect();
  ASSERT_TRUE(session.next_picture());
  PlayedSession colleague(session);
  auto watching = colleague.connect();
  ASSERT_TRUE(colleague.next_picture()) << "though the screen stands still";

  auto second = session.connect(&first);
  EXPECT_EQ(session.reason_of_end(first.host), "");
  platform::WatcherWindow window(session.screen->display());
  window.paint({0, 0, 1280, 800}, 0xff0000);
  bool is_red = false;
  for (int pictures = 0; !is_red && pictures < 100; ++pictures) {
    const auto picture = colleague.next_picture();
    ASSERT_TRUE(picture);
    is_red = is_reddish(shown_on(*picture));
  }
  EXPECT_TRUE(is_red);

  session.host.session->end();
  EXPECT_EQ(colleague.reason_of_end(watching.host), "The first technician's session has ended");
}

TEST(PeerSession, goes_on_after_a_line_was_silent_for_some_seconds) {
  test::enter_own_network();
  const auto tell_network = [](const char* words) { ASSERT_EQ(std::system(words), 0); };
  PlayedSession session;
  auto ends = session.connect();
  ASSERT_TRUE(session.next_picture());
  tell_network("nft 'add table inet cut; add chain inet cut input { type filter hook input priority 0; }'");
  tell_network("nft add rule inet cut input meta l4proto udp drop");
  while (session.next_picture(1s)) continue;  // a busy computer still decodes what has come
  platform::WatcherWindow window(session.screen->display());
  window.paint({0, 0, 1280, 800}, 0xff0000);
  EXPECT_FALSE(session.next_picture(6s));
  tell_network("nft flush chain inet cut input");
  // What was lost on the way may come first.
  const Instant patience_ends = SteadyClock::now() + 3s;
  bool is_red = false;
  while (!is_red && SteadyClock::now() < patience_ends) {
    if (const auto picture = session.next_picture(1s)) is_red = is_reddish(shown_on(*picture));
  }
  EXPECT_TRUE(is_red);
  EXPECT_FALSE(ends.host.flags.done.is_raised() || ends.viewer.flags.done.is_raised());
}

TEST(PeerSession, ends_on_both_sides_when_the_line_is_cut) {
  test::enter_own_network();
  PlayedSession session;
  auto ends = session.connect();
  ASSERT_TRUE(session.next_picture());
  ASSERT_EQ(std::system("nft 'add table inet cut; add chain inet cut input { type filter hook input priority 0; "
                        "policy drop; }'"),
            0);
  for (PlayedConnection* side : {&ends.host, &ends.viewer}) {
    const auto end = session.run(side->end.receive());
    ASSERT_TRUE(end);
    EXPECT_EQ(end->ending.cause, session::Ending::Cause::broken) << end->ending.sentence;
  }
}

TEST(PeerSession, begins_at_once_on_a_prepared_transport) {
  PlayedSession session;
  session.prepare();
  auto ends = session.connect();
  EXPECT_TRUE(session.next_picture());
  EXPECT_FALSE(ends.viewer.flags.done.is_raised());
}

TEST(PeerSession, tells_no_address_that_was_hidden_after_its_transport_was_prepared) {
  PlayedSession session;
  session.prepare();
  account::set_relay_only_pref(true);
  auto viewer = session.connect_alone(session.viewer);
  EXPECT_EQ(session.reason_of_end(viewer), "Cannot create the native WebRTC transport") << "there are no relays";
  account::set_relay_only_pref(false);
}

TEST(PeerSession, logs_when_its_pictures_began) {
  for (const bool begin_late : {false, true}) {
    if (begin_late) ::setenv("ZELTO_NO_EARLYPIC", "", 1);
    PlayedSession session;
    session.connect();
    EXPECT_TRUE(session.next_picture());
    std::string log;
    for (int i = 0; i < 500 && log.find("host first picture encoded in") == log.npos; ++i) {
      std::this_thread::sleep_for(10ms);
      std::ifstream file(*platform::log_folder_path() / "zelto-remote.log");
      log.assign(std::istreambuf_iterator<char>(file), {});
    }
    EXPECT_THAT(log, HasSubstr("host first picture encoded in"));
  }
  ::unsetenv("ZELTO_NO_EARLYPIC");
}

TEST(PeerSession, ends_for_a_viewer_who_does_nothing) {
  PlayedSession session;
  account::set_idle_timeout_pref(15);
  auto first = session.connect();
  ASSERT_TRUE(session.next_picture());
  session.host.session->part<session::ViewerActivity>()->note(BootClock::now() - 14min - 55s);
  auto second = session.connect(&first);
  const auto end = session.run(second.host.end.receive());
  ASSERT_TRUE(end);
  EXPECT_EQ(end->ending.sentence, "Session ended after 15 min of inactivity") << "also on a new connection";
  EXPECT_EQ(end->ending.cause, session::Ending::Cause::given_up) << "it would come back after a broken line";
  account::set_idle_timeout_pref(0);
}

TEST(PeerSession, lets_a_colleague_watch_without_doing_anything) {
  PlayedSession session;
  session.connect();
  ASSERT_TRUE(session.next_picture());
  PlayedSession colleague(session);
  account::set_idle_timeout_pref(15);
  colleague.host.session->part<session::ViewerActivity>()->note(BootClock::now() - 1h);
  auto watching = colleague.connect();
  EXPECT_TRUE(colleague.next_picture());
  std::this_thread::sleep_for(500ms);
  EXPECT_FALSE(watching.host.flags.done.is_raised());
  account::set_idle_timeout_pref(0);
}

TEST(PeerSession, ends_quietly_when_the_service_says_so_a_little_late) {
  PlayedSession session;
  auto ends = session.connect();
  ASSERT_TRUE(session.next_picture());
  EXPECT_FALSE(session.run(session::build_remote_status(session.viewer.core)).sessions.at(0).control);
  session.host.session->end();
  EXPECT_EQ(session.reason_of_end(ends.host), "");
  std::this_thread::sleep_for(500ms);
  session.viewer.session->end();
  EXPECT_EQ(session.reason_of_end(ends.viewer), "");
}

}  // namespace
}  // namespace zelto::peer
