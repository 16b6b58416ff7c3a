#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "async/blocking.hpp"
#include "peer/session/played_session_test.hpp"
#include "platform/linux/pulse_sound.hpp"
#include "platform/scripted/sound_server.hpp"
#include "session/connection/viewer_choices.hpp"
#include "session/requests/input_delivery.hpp"
#include "support/eventually.hpp"

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;
using platform::Ear;
using platform::SoundServer;
using platform::Tone;

/// Two people with a microphone each, who hum different tones.
class SessionSound : public testing::Test {
protected:
  static constexpr int host_hum = 500, viewer_hum = 900;

  SessionSound() {
    session_.host.core.seat = platform::x11_seat(session_.screen->display(), at_host_.address());
    session_.viewer.core.seat = platform::x11_seat(session_.screen->display(), at_viewer_.address());
    in_front_of_viewer_ = platform::PulseSound(at_viewer_.address()).open_own_sound(viewers_ear_, 5s);
    in_front_of_host_ = platform::PulseSound(at_host_.address()).open_own_sound(hosts_ear_, 5s);
  }

  void ask(const char* action) {
    session_.run(session::deliver_input(session_.viewer.core, session_.viewer.session->facts.peer_id,
                                        wire::input::Action{action}));
  }

  template <class Condition>
  static bool soon(Condition condition) {
    // While one connection takes over from another, it may be so for a moment.
    const auto is_lasting = [&] {
      if (!condition()) return false;
      std::this_thread::sleep_for(300ms);
      return condition();
    };
    return test::eventually(is_lasting, 10s);
  }

  PlayedSession session_{{.control = true}};
  const SoundServer at_host_{session_.host.core.data_dir / "sound", {.microphone_tone = host_hum}};
  const SoundServer at_viewer_{session_.viewer.core.data_dir / "sound", {.microphone_tone = viewer_hum}};
  const std::shared_ptr<Ear> hosts_ear_ = std::make_shared<Ear>(), viewers_ear_ = std::make_shared<Ear>();
  platform::SoundDevices::Open in_front_of_host_, in_front_of_viewer_;
};

TEST_F(SessionSound, what_the_host_plays_is_soon_heard_at_the_viewer) {
  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  const auto tone = std::make_shared<Tone>(700);
  const auto playing = platform::PulseSound(at_host_.address()).open_loudspeakers(tone, 5s);
  // The devices wake up with the first tone. Then other work of this computer may hold up one or another.
  Duration best = 1h;
  for (int attempt = 0; attempt < 6 && best >= 350ms; ++attempt) {
    tone->start();
    const auto heard = viewers_ear_->hears(700);
    ASSERT_TRUE(heard);
    best = std::min<Duration>(best, *heard - tone->started());
    tone->stop();
    std::this_thread::sleep_for(2s);
    viewers_ear_->forget();
  }
  EXPECT_LT(best, 350ms);

  tone->start();
  EXPECT_TRUE(viewers_ear_->hears(700));
  ask("sound:off");
  EXPECT_TRUE(soon([&] { return at_host_.listeners() == 1; })) << "the test's own";
  std::this_thread::sleep_for(1s);
  viewers_ear_->forget();
  EXPECT_FALSE(viewers_ear_->hears(700, 1s));
  ask("sound:on");
  EXPECT_TRUE(viewers_ear_->hears(700));
}

TEST_F(SessionSound, people_talk_to_each_other_across_a_renewal_until_the_session_ends) {
  auto first = session_.connect();
  ASSERT_TRUE(session_.next_picture());
  ask("sound:off");
  ASSERT_TRUE(soon([&] { return at_host_.listeners() == 1; }));
  ask("voice:on");
  EXPECT_TRUE(viewers_ear_->hears(host_hum));
  EXPECT_TRUE(hosts_ear_->hears(viewer_hum));

  auto second = session_.connect(&first);
  EXPECT_EQ(session_.reason_of_end(first.viewer), "");
  EXPECT_EQ(session_.reason_of_end(first.host), "");
  for (const auto& ear : {viewers_ear_, hosts_ear_}) ear->forget();
  EXPECT_TRUE(viewers_ear_->hears(host_hum));
  EXPECT_TRUE(hosts_ear_->hears(viewer_hum));

  session_.host.session->end();
  session_.viewer.session->end();
  session_.reason_of_end(second.viewer);
  session_.reason_of_end(second.host);
  for (const SoundServer* server : {&at_host_, &at_viewer_}) {
    EXPECT_TRUE(soon([&] { return server->listeners() == 1 && server->players() == 0; }));
  }
}

TEST_F(SessionSound, other_loudspeakers_do_not_open_the_microphone) {
  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  ASSERT_TRUE(soon([&] { return at_host_.listeners() == 2; }));
  at_host_.change_loudspeakers();
  EXPECT_FALSE(viewers_ear_->hears(host_hum, 5s));
  const auto tone = std::make_shared<Tone>(700);
  const auto playing = platform::PulseSound(at_host_.address()).open_loudspeakers(tone, 5s);
  tone->start();
  EXPECT_TRUE(viewers_ear_->hears(700));
}

TEST_F(SessionSound, a_host_is_heard_though_somebody_signs_in_there_only_now) {
  const std::filesystem::path folder = session_.host.core.data_dir / "new";
  session_.host.core.seat = platform::x11_seat(session_.screen->display(), "unix:" + (folder / "sound").string());
  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  std::this_thread::sleep_for(500ms);  // nothing to listen to yet
  const SoundServer server(folder);
  const auto tone = std::make_shared<Tone>(700);
  const auto playing = platform::PulseSound(server.address()).open_loudspeakers(tone, 5s);
  tone->start();
  EXPECT_TRUE(viewers_ear_->hears(700, 20s));
}

TEST_F(SessionSound, people_hear_the_other_side_also_after_their_sound_server_restarted) {
  const std::filesystem::path folder = session_.viewer.core.data_dir / "new";
  std::optional<SoundServer> server(std::in_place, folder);
  session_.viewer.core.seat = platform::x11_seat(session_.screen->display(), server->address());
  const auto hears = [&](int frequency) {
    const auto ear = std::make_shared<Ear>();
    const auto open = platform::PulseSound(server->address()).open_own_sound(ear, 5s);
    return ear->hears(frequency, 20s).has_value();
  };
  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  const auto tone = std::make_shared<Tone>(700);
  const auto playing = platform::PulseSound(at_host_.address()).open_loudspeakers(tone, 5s);
  tone->start();
  EXPECT_TRUE(hears(700));
  ask("sound:off");
  ask("voice:on");
  EXPECT_TRUE(hears(host_hum));

  server.reset();
  std::filesystem::remove(folder / "sound");
  server.emplace(folder);
  EXPECT_TRUE(hears(host_hum));
  ask("voice:off");
  ask("sound:on");
  EXPECT_TRUE(hears(700));
}

TEST_F(SessionSound, who_ends_a_talk_is_heard_no_longer_though_the_line_is_stuck) {
  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  ask("sound:off");
  ask("voice:on");
  EXPECT_TRUE(hosts_ear_->hears(viewer_hum));
  async::QueueSender<session::InputRequest> line;
  session_.run(session::update_engine_status(session_.viewer.core, 0, [&](session::EngineSharedState& shared) {
    line = std::exchange(shared.sessions.back().link.input, {});
  }));
  EXPECT_THROW(ask("voice:off"), EngineError);
  EXPECT_TRUE(soon([&] { return at_viewer_.listeners() == 1; }));

  // The host hears of it however late.
  auto [reply, answer] = async::make_one_shot<session::InputRequest::Answer>();
  line.try_send({wire::input::Action{"voice:off"}, SteadyClock::now() - 1s, std::move(reply)});
  EXPECT_TRUE(soon([&] { return at_host_.listeners() == 1; }));
}

TEST_F(SessionSound, the_end_of_a_talk_is_not_lost_with_a_connection) {
  auto first = session_.connect();
  ASSERT_TRUE(session_.next_picture());
  ask("sound:off");
  ask("voice:on");
  EXPECT_TRUE(viewers_ear_->hears(host_hum));
  session_.viewer.session->part<session::ViewerChoices>()->voice.set(false);  // and the host heard nothing of it
  ASSERT_TRUE(soon([&] { return at_viewer_.listeners() == 1; }));
  const auto activity = session_.host.session->part<session::ViewerActivity>();
  activity->note(BootClock::now() - 1h);
  session_.connect(&first);
  EXPECT_TRUE(soon([&] { return at_host_.listeners() == 1; }));
  EXPECT_LT(activity->last(), BootClock::now() - 59min) << "each new connection says so, whoever sits there";
}

TEST_F(SessionSound, a_peer_that_switches_without_end_does_not_hold_up_everything_else) {
  // This sound server takes every connection, and answers nothing.
  const int server = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const std::string path = session_.host.core.data_dir / "mute";
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  ASSERT_LT(path.copy(address.sun_path, sizeof address.sun_path), sizeof address.sun_path);
  ASSERT_EQ(::bind(server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  ASSERT_EQ(::listen(server, 4096), 0);
  session_.host.core.seat = platform::x11_seat(session_.screen->display(), "unix:" + path);

  session_.connect();
  ASSERT_TRUE(session_.next_picture());
  auto voice = session_.host.session->part<session::ViewerChoices>()->voice;
  for (int i = 0; i < 600; ++i) {
    voice.set(i % 2 == 0);
    std::this_thread::sleep_for(2ms);
  }
  const Instant start = SteadyClock::now();
  session_.run(async::blocking([] {}));
  EXPECT_LT(SteadyClock::now() - start, 1s);
  ::close(server);
}

TEST_F(SessionSound, no_microphone_stays_open_however_slowly_it_opens) {
  auto connection = session_.connect();
  ASSERT_TRUE(session_.next_picture());
  ask("sound:off");
  ASSERT_TRUE(soon([&] { return at_host_.listeners() == 1; }));

  for (const SoundServer* server : {&at_host_, &at_viewer_}) server->pause(true);
  ask("voice:on");
  std::this_thread::sleep_for(500ms);
  // The session does not wait for it.
  const Instant start = SteadyClock::now();
  ask("voice:off");
  ask("voice:on");
  EXPECT_LT(SteadyClock::now() - start, 1s);
  session_.host.session->end();
  session_.viewer.session->end();
  session_.reason_of_end(connection.viewer);
  session_.reason_of_end(connection.host);
  for (const SoundServer* server : {&at_host_, &at_viewer_}) server->pause(false);
  std::this_thread::sleep_for(500ms);
  for (const SoundServer* server : {&at_host_, &at_viewer_}) {
    EXPECT_TRUE(soon([&] { return server->listeners() == 1 && server->players() == 0; }));
  }
}

}  // namespace
}  // namespace zelto::peer
