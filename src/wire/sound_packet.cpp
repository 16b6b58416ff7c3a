/*
 * Packs 960 samples into 483 bytes of IMA ADPCM, four bits a sample, and unpacks them again. Each
 * packet starts with the predictor and step index from before its first sample, so it can be
 * decoded without the packets before it. Encoder and decoder both move their state through
 * apply_code(), which keeps the two in step.
 */
#include "wire/sound_packet.hpp"

#include <algorithm>
#include <cstdlib>

namespace zelto::wire {
namespace {

constexpr std::size_t header_size = 3;
constexpr int silence_below = 48;

// The tables of IMA ADPCM.
constexpr std::array<std::int16_t, 89> step_sizes = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
constexpr std::array<int, 8> index_changes = {-1, -1, -1, -1, 2, 4, 6, 8};

constexpr std::uint8_t sign_bit = 8;

/// Moves the state by one code. The encoder follows the same steps as every decoder, so that errors do not add up.
void apply_code(SoundEncoderState& state, std::uint8_t code) {
  // With step 7, code 7 adds 0 + 7 + 3 + 1 = 11, and the index rises by 8 to step 16. Code 15 then
  // subtracts 2 + 16 + 8 + 4 = 30.
  const int step = step_sizes[state.step_index];
  int difference = step >> 3;
  if (code & 4) difference += step;
  if (code & 2) difference += step >> 1;
  if (code & 1) difference += step >> 2;
  if (code & sign_bit) difference = -difference;
  state.predictor = static_cast<std::int16_t>(std::clamp(state.predictor + difference, -32768, 32767));
  state.step_index = static_cast<std::uint8_t>(std::clamp(state.step_index + index_changes[code & 7], 0, 88));
}

std::uint8_t encode_sample(SoundEncoderState& state, std::int16_t sample) {
  int step = step_sizes[state.step_index];
  // Held as int because the difference can reach 65,535, beyond 16 bits.
  int distance = sample - state.predictor;
  std::uint8_t code = 0;
  if (distance < 0) {
    code = sign_bit;
    distance = -distance;
  }
  // Tries the step, its half and its quarter in turn, taking off each part that fits. A distance
  // of 100 at step 7 sets all three bits.
  for (std::uint8_t bit = 4; bit != 0; bit >>= 1, step >>= 1) {
    if (distance < step) continue;
    code |= bit;
    distance -= step;
  }
  apply_code(state, code);
  return code;
}

}  // namespace

std::optional<SoundPacket> encode_sound_packet(SoundEncoderState& state, std::span<const std::int16_t> samples) {
  // Refused before the state is touched, so the stream can go on from where it was.
  if (samples.size() != sound_packet_samples) return std::nullopt;
  SoundPacket packet;
  const auto predictor = static_cast<std::uint16_t>(state.predictor);
  packet[0] = static_cast<std::uint8_t>(predictor >> 8);
  packet[1] = static_cast<std::uint8_t>(predictor);
  packet[2] = state.step_index;
  for (std::size_t i = 0; i < samples.size(); i += 2) {
    const std::uint8_t earlier = encode_sample(state, samples[i]);
    const std::uint8_t later = encode_sample(state, samples[i + 1]);
    // The earlier sample goes into the low half, which the decoder reads first.
    packet[header_size + i / 2] = static_cast<std::uint8_t>(later << 4 | earlier);
  }
  return packet;
}

std::optional<SoundSamples> decode_sound_packet(BytesView packet) {
  if (packet.size() != std::tuple_size_v<SoundPacket>) return std::nullopt;
  SoundEncoderState state;
  state.predictor = static_cast<std::int16_t>(packet[0] << 8 | packet[1]);
  state.step_index = packet[2];
  // The index comes from the packet, and anything above 88 would read past the table.
  if (state.step_index >= step_sizes.size()) return std::nullopt;

  SoundSamples samples;
  for (std::size_t i = 0; i < samples.size(); i += 2) {
    const std::uint8_t codes = packet[header_size + i / 2];
    apply_code(state, codes & 0x0f);
    samples[i] = state.predictor;
    apply_code(state, codes >> 4);
    samples[i + 1] = state.predictor;
  }
  return samples;
}

bool pcm_chunk_is_silent(std::span<const std::int16_t> samples) {
  // Taking the sample as int gives -32768 a proper absolute value.
  return std::ranges::all_of(samples, [](int sample) { return std::abs(sample) < silence_below; });
}

}  // namespace zelto::wire
