/*
 * Checks the packet codec and the resampler, mostly against exact values worked out by hand. The
 * codec tests look at sound quality, the first coded byte, size limits and the silence threshold.
 * The resampler tests look at accepted devices, interpolation and floats that are not finite.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>

#include "base/encoding.hpp"
#include "wire/sound_packet.hpp"
#include "wire/sound_resampler.hpp"

namespace zelto::wire {
namespace {

// `start` counts samples, so tone(960) continues the wave exactly where tone(0) stops.
SoundSamples tone(double start) {
  SoundSamples samples;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    samples[i] = static_cast<std::int16_t>(12'000 * std::sin((start + static_cast<double>(i)) * 0.1));
  }
  return samples;
}

TEST(SoundPacket, brings_a_tone_across_in_packets_that_stand_alone) {
  SoundEncoderState state;
  const auto first = encode_sound_packet(state, tone(0));
  const auto second = encode_sound_packet(state, tone(960));
  ASSERT_TRUE(first && second);

  // Only the second packet is decoded here, so its header alone has to supply the starting state.
  const SoundSamples heard = *decode_sound_packet(*second);
  const SoundSamples said = tone(960);
  double error = 0;
  for (std::size_t i = 0; i < said.size(); ++i) error += std::abs(heard[i] - said[i]);
  EXPECT_LT(error / static_cast<double>(said.size()), 400);

  const SoundSamples before = *decode_sound_packet(*first);
  const auto predictor = static_cast<std::int16_t>((*second)[0] << 8 | (*second)[1]);
  EXPECT_EQ(predictor, before.back()) << "the second packet goes on where the first ended";
}

TEST(SoundPacket, first_codes_follow_the_standard) {
  SoundEncoderState state;
  SoundSamples samples{};
  samples[0] = 100;
  samples[1] = -100;
  // The header is 000000 because the state starts at zero. The fourth byte, f7, holds the first
  // code, 7, in its low half and the second, 15, in its high half.
  const SoundPacket packet = *encode_sound_packet(state, samples);
  // From 0 with step 7: code 7 gives 11. With step 16, -111 is beyond every part: code 15 gives -19.
  EXPECT_EQ(to_hex(BytesView(packet).first(4)), "000000f7");
  const SoundSamples heard = *decode_sound_packet(packet);
  EXPECT_EQ(heard[0], 11);
  EXPECT_EQ(heard[1], -19);
}

TEST(SoundPacket, has_one_size) {
  SoundEncoderState state;
  const std::vector<std::int16_t> samples(961);
  EXPECT_FALSE(encode_sound_packet(state, samples));
  EXPECT_FALSE(encode_sound_packet(state, std::span(samples).first(959)));
  Bytes packet(484);
  EXPECT_FALSE(decode_sound_packet(packet));
  packet.resize(482);
  EXPECT_FALSE(decode_sound_packet(packet));
  packet.resize(483);
  // The third byte is the step index: 89 is one past the table, 88 its last entry.
  packet[2] = 89;
  EXPECT_FALSE(decode_sound_packet(packet));
  packet[2] = 88;
  EXPECT_TRUE(decode_sound_packet(packet));
}

TEST(SoundPacket, knows_silence) {
  const std::vector<std::int16_t> quiet = {47, -47, 0};
  EXPECT_TRUE(pcm_chunk_is_silent({}));
  EXPECT_TRUE(pcm_chunk_is_silent(quiet));
  for (const int loud : {48, -48, -32768}) {
    const auto sample = static_cast<std::int16_t>(loud);
    EXPECT_FALSE(pcm_chunk_is_silent({&sample, 1})) << loud;
  }
}

TEST(SoundResampler, accepts_the_usual_devices_only) {
  const std::tuple<int, int, bool> cases[] = {{0, 48'000, false}, {17, 48'000, false}, {16, 48'000, true},
                                              {2, 7'999, false},  {2, 384'001, false}, {2, 8'000, true},
                                              {2, 384'000, true}};
  for (const auto& [channels, rate, accepted] : cases) {
    EXPECT_EQ(
        SoundResampler::create(static_cast<std::uint16_t>(channels), static_cast<std::uint32_t>(rate)).has_value(),
        accepted)
        << channels << " at " << rate;
  }
}

TEST(SoundResampler, mixes_channels_and_interpolates_between_frames) {
  auto fast = SoundResampler::create(2, 48'000);
  std::vector<std::int16_t> output;
  // The 1,921 values make 960 stereo frames and one left over. With a step of 2 that gives 480
  // samples, and 0.5 times 32,767 is cut to 16,383.
  fast->downmix_and_resample_capture(std::vector<float>(960 * 2 + 1, 0.5F), output);
  EXPECT_EQ(output.size(), 480u) << "the last half frame does not count";
  EXPECT_EQ(output.back(), 16'383);

  auto slow = SoundResampler::create(1, 16'000);
  output.clear();
  slow->downmix_and_resample_capture(std::vector<float>{0.3F, 0.6F}, output);
  // The step is 2/3, so samples fall at 0 and 2/3 of the first frame and 1/3 of the second: 0, 0.2
  // and 0.4. A fourth would lie right at the end of that frame, where rounding decides whether it
  // appears, so it is cut off.
  output.resize(3);
  EXPECT_EQ(output, (std::vector<std::int16_t>{0, 6553, 13'106}));
}

TEST(SoundResampler, survives_every_float) {
  auto resampler = SoundResampler::create(1, 24'000);
  std::vector<std::int16_t> output;
  const float not_a_number = std::numeric_limits<float>::quiet_NaN();
  // At equal rates the position stays 0. Beside infinity, 0 times infinity is NaN, so the 1 before
  // it and the infinity itself both come out as 0.
  const std::vector<float> input = {3, -3, not_a_number, 1, std::numeric_limits<float>::infinity(), 1, 1};
  resampler->downmix_and_resample_capture(input, output);
  // Every output is the frame before: the stream starts between silence and the first frame.
  EXPECT_EQ(output, (std::vector<std::int16_t>{0, 32'767, -32'767, 0, 0, 0, 32'767}));
}

}  // namespace
}  // namespace zelto::wire
