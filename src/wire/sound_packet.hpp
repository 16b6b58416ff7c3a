#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes.hpp"

namespace zelto::wire {

/// Mono samples at 24,000 a second: 40 ms.
inline constexpr std::size_t sound_packet_samples = 960;
inline constexpr std::uint32_t sound_sample_rate = 24'000;

using SoundPacket = std::array<std::uint8_t, 483>;
using SoundSamples = std::array<std::int16_t, sound_packet_samples>;

/// Where the encoder stands between two packets of one stream, and a decoder at the start of each packet.
struct SoundEncoderState {
  std::int16_t predictor = 0;
  /// Which step size is in use, 0 to 88.
  std::uint8_t step_index = 0;
};

/// Nothing unless there are exactly `sound_packet_samples`.
std::optional<SoundPacket> encode_sound_packet(SoundEncoderState& state, std::span<const std::int16_t> samples);

std::optional<SoundSamples> decode_sound_packet(BytesView packet);

/// True when the samples are too quiet to be worth sending.
bool pcm_chunk_is_silent(std::span<const std::int16_t> samples);

}  // namespace zelto::wire
