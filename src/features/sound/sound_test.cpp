#include <gmock/gmock.h>

#include <cmath>

#include "features/sound/audio_capture.hpp"
#include "features/sound/audio_playback.hpp"

namespace zelto::features {
namespace {

using wire::SoundPacket;

/// A packet that holds nothing but this value, or nearly so.
SoundPacket packet_of(std::int16_t value) {
  const std::vector<std::int16_t> samples(wire::sound_packet_samples, value);
  wire::SoundEncoderState state{.predictor = value, .step_index = 0};
  return wire::encode_sound_packet(state, samples).value();
}

class Playback : public testing::Test {
protected:
  Playback() { ring_.begin({.channels = 2, .rate = 48'000}); }

  void queue(int packets) {
    for (int i = 0; i < packets; ++i) ring_.queue_voice_frame_for_playback(packet_of(8'000));
  }

  /// How many samples of so many are sound.
  std::ptrdiff_t play(std::size_t samples) {
    std::vector<float> heard(4 * samples);  // two channels, and each sample is held twice
    ring_.play(heard);
    return std::ranges::count_if(heard, [](float sample) { return sample > 0.2F; }) / 4;
  }

  SoundRingBuffer ring_;
};

TEST_F(Playback, begins_with_three_packets_and_again_after_each_gap) {
  queue(2);
  EXPECT_EQ(play(960), 0);
  queue(1);
  EXPECT_EQ(play(3'000), 2'880);
  queue(2);
  EXPECT_EQ(play(1'920), 0);
  queue(1);
  EXPECT_EQ(play(960), 960);
}

TEST_F(Playback, throws_away_a_backlog_of_more_than_a_second) {
  queue(25);
  queue(1);
  EXPECT_EQ(play(30'000), 24'960);
  queue(27);
  EXPECT_EQ(play(960), 0) << "only the last packet is left";
}

TEST_F(Playback, is_on_time_again_soon_after_a_hiccup) {
  queue(20);
  for (int i = 0; i < 100; ++i) {
    queue(1);
    EXPECT_EQ(play(960), 960);
  }
  EXPECT_LE(play(30'000), 2'880);
}

TEST_F(Playback, takes_nothing_but_packets) {
  queue(2);
  const SoundPacket packet = packet_of(8'000);
  ring_.queue_voice_frame_for_playback(BytesView(packet).first(482));
  ring_.queue_voice_frame_for_playback({});
  EXPECT_EQ(play(960), 0);
}

TEST(Capture, makes_a_packet_of_each_40_ms_that_are_not_silent) {
  const struct {
    platform::SoundFormat format;
    float volume;
    std::size_t packets;
  } cases[] = {{{2, 48'000}, 0.5F, 25}, {{1, 24'000}, 0.5F, 25}, {{6, 96'000}, 0.5F, 25}, {{2, 48'000}, 0.001F, 0}};
  for (const auto& [format, volume, packets] : cases) {
    auto [sender, receiver] = async::make_queue<SoundPacket>(32);
    SoundPacketizer packetizer(std::move(sender));
    ASSERT_TRUE(packetizer.begin(format));
    // A second, in pieces as no device would choose them, and a little more.
    std::vector<float> samples;
    for (std::uint32_t i = 0; i < format.rate + format.rate / 100; ++i) {
      const float sample = volume * std::sin(0.05F * static_cast<float>(i));
      samples.insert(samples.end(), format.channels, sample);
    }
    for (std::span<const float> rest = samples; !rest.empty();) {
      const std::size_t size = std::min<std::size_t>(rest.size(), 997 * format.channels);
      packetizer.hear(rest.first(size));
      rest = rest.subspan(size);
    }
    std::size_t received = 0;
    while (receiver.try_take().value_or(std::nullopt)) ++received;
    EXPECT_EQ(received, packets) << format.channels << " channels at " << format.rate;
  }
}

TEST(Capture, refuses_a_device_that_no_packet_can_be_made_of) {
  auto [sender, receiver] = async::make_queue<SoundPacket>(32);
  SoundPacketizer packetizer(std::move(sender));
  EXPECT_FALSE(packetizer.begin({17, 48'000}));
  EXPECT_FALSE(packetizer.begin({2, 7'999}));
}

}  // namespace
}  // namespace zelto::features
