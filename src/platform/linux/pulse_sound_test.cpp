#include "platform/linux/pulse_sound.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "platform/scripted/sound_server.hpp"
#include "support/test_home.hpp"

namespace zelto::platform {
namespace {

using namespace std::chrono_literals;

class Sound : public test::TestHome {};

TEST_F(Sound, what_is_played_is_heard_soon_whatever_the_form_of_its_samples) {
  const SoundServer::Options forms[] = {{.format = "s16le", .rate = 44'100},
                                        {.format = "float32le", .rate = 48'000},
                                        {.format = "s32le", .rate = 96'000}};
  for (const auto& form : forms) {
    SCOPED_TRACE(form.format);
    const SoundServer server(home_ / form.format, form);
    PulseSound sound(server.address());
    const auto ear = std::make_shared<Ear>();
    const auto tone = std::make_shared<Tone>(440);
    const auto listening = sound.open_own_sound(ear, 5s);
    const auto playing = sound.open_loudspeakers(tone, 5s);
    ASSERT_TRUE(listening && playing);
    std::this_thread::sleep_for(500ms);
    tone->start();
    const auto heard = ear->hears(440);
    ASSERT_TRUE(heard);
    EXPECT_LT(*heard - tone->started(), 200ms);
  }
}

TEST_F(Sound, a_device_is_open_only_as_long_as_somebody_holds_it) {
  const SoundServer server(home_, {.microphone_tone = 880});
  PulseSound sound(server.address());
  const auto ear = std::make_shared<Ear>();
  auto microphone = sound.open_microphone(ear, 5s);
  ASSERT_TRUE(microphone);
  EXPECT_TRUE(ear->hears(880));
  EXPECT_EQ(server.listeners(), 1u);
  microphone.reset();
  EXPECT_EQ(server.listeners(), 0u);
}

TEST_F(Sound, what_the_loudspeakers_play_is_no_microphone) {
  const SoundServer server(home_);
  EXPECT_FALSE(PulseSound(server.address()).open_microphone(std::make_shared<Ear>(), 5s));
}

/// Gets its device just when something happens there.
struct SurprisedEar : Ear {
  explicit SurprisedEar(std::function<void()> surprise) : surprise(std::move(surprise)) {}
  bool begin(const SoundFormat& format) override {
    surprise();
    return Ear::begin(format);
  }
  const std::function<void()> surprise;
};

TEST_F(Sound, whoever_hears_the_loudspeakers_goes_when_the_person_puts_on_headphones) {
  for (const bool while_opening : {false, true}) {
    SCOPED_TRACE(while_opening);
    const SoundServer server(home_ / std::to_string(while_opening));
    auto ear = std::make_shared<SurprisedEar>([&] {
      if (while_opening) server.put_on_headphones();
    });
    const std::weak_ptr<Ear> listener = ear;
    const auto listening = PulseSound(server.address()).open_own_sound(std::move(ear), 5s);
    ASSERT_TRUE(listening);
    if (!while_opening) {
      std::this_thread::sleep_for(100ms);
      EXPECT_FALSE(listener.expired());
      server.put_on_headphones();
    }
    for (int i = 0; i < 500 && !listener.expired(); ++i) std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(listener.expired());
  }
}

TEST_F(Sound, nothing_opens_after_it_took_too_long) {
  const SoundServer server(home_, {.microphone_tone = 880});
  PulseSound sound(server.address());
  server.pause(true);
  const Instant start = SteadyClock::now();
  EXPECT_FALSE(sound.open_microphone(std::make_shared<Ear>(), 300ms));
  EXPECT_LT(SteadyClock::now() - start, 2s);
  server.pause(false);
  EXPECT_EQ(server.listeners(), 0u);
  EXPECT_FALSE(PulseSound("unix:/none").open_microphone(std::make_shared<Ear>(), 5s));
}

}  // namespace
}  // namespace zelto::platform
