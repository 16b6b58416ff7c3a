/*
 * Averages each frame to mono and draws straight lines between frames to reach the packet rate.
 * Position and previous frame outlive a call, so consecutive chunks join without a seam.
 */
#include "wire/sound_resampler.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "wire/sound_packet.hpp"

namespace zelto::wire {
namespace {

/// Drivers hand out values that are no numbers; one of them must not silence what follows.
double number_or_silence(double value) {
  return std::isnan(value) ? 0 : value;
}

}  // namespace

std::optional<SoundResampler> SoundResampler::create(std::uint16_t channels, std::uint32_t device_rate) {
  if (channels < 1 || channels > 16 || device_rate < 8'000 || device_rate > 384'000) return std::nullopt;
  return SoundResampler(channels, static_cast<double>(device_rate) / sound_sample_rate);
}

void SoundResampler::downmix_and_resample_capture(std::span<const float> interleaved,
                                                  std::vector<std::int16_t>& output) {
  for (; interleaved.size() >= channels_; interleaved = interleaved.subspan(channels_)) {
    const auto frame = interleaved.first(channels_);
    const double value = number_or_silence(std::accumulate(frame.begin(), frame.end(), 0.0) / channels_);
    // At 48,000 a second the step is 2, so every second frame yields a sample; at 16,000 it is
    // 2/3, and some frames yield two.
    for (; position_ < 1; position_ += step_) {
      // Infinite input can make this NaN, for example 0 times infinity, hence the second check.
      const double between = number_or_silence(previous_ + position_ * (value - previous_));
      output.push_back(static_cast<std::int16_t>(std::clamp(between, -1.0, 1.0) * 32767));
    }
    position_ -= 1;
    previous_ = value;
  }
}

}  // namespace zelto::wire
