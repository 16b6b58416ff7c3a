#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace zelto::wire {

/// Turns the sound of one capture device, whatever its channels and rate, into the mono stream that sound packets hold.
class SoundResampler {
public:
  /// Nothing for a device with no or more than 16 channels, or with a rate outside 8,000 to 384,000 a second.
  static std::optional<SoundResampler> create(std::uint16_t channels, std::uint32_t device_rate);

  /// Appends to `output`. Samples behind the last whole frame are ignored.
  void downmix_and_resample_capture(std::span<const float> interleaved, std::vector<std::int16_t>& output);

private:
  SoundResampler(std::uint16_t channels, double step) : channels_(channels), step_(step) {}

  std::uint16_t channels_;
  /// Input frames for each output sample.
  double step_;
  /// Where the next output sample lies between the previous frame and the one at hand.
  double position_ = 0;
  double previous_ = 0;
};

}  // namespace zelto::wire
