#pragma once

#include <cstddef>
#include <cstdint>

namespace zelto::media {

/// Chooses how coarse pictures become. On a slow line none holds up those behind it for long: a keyframe is as coarse
/// as that takes, and what follows gets finer step by step. Quantizers are those of H.264: 6 more halve the detail.
class QuantizerControl {
public:
  static constexpr int finest = 24, coarsest = 51;
  static constexpr int coarsest_lasting = 42;  // small text can still be read well
  static constexpr int sharp = 14;             // as on the screen

  /// For the first try at a keyframe.
  static constexpr int for_keyframe = 34;
  /// For another try, after one became this large. It is the same quantizer when it may be that large.
  static int for_smaller_keyframe(int quantizer, std::size_t bytes, std::size_t most_bytes);

  int for_picture(std::uint64_t time_us, std::uint32_t bit_rate);
  void on_keyframe(std::uint64_t time_us, int quantizer);
  void on_picture(std::size_t bytes) { bytes_lately_ += last_bytes_ = static_cast<double>(bytes); }

  /// The same for a fast line, which carries moving text with ease: it is sharp again from the second picture after a
  /// keyframe on, and a film gets coarser as soon as it has begun.
  static int for_sharp_keyframe(std::uint32_t bit_rate, std::uint64_t pixels);
  int for_sharp_picture(std::uint64_t time_us, std::uint32_t bit_rate);
  void on_sharp_keyframe(std::uint64_t time_us, int quantizer, std::size_t bytes, std::uint32_t bit_rate);

private:
  int quantizer_ = for_keyframe;
  double bytes_lately_ = 0;  // in the last second or so, on a fast line in a tenth of it
  double last_bytes_ = 0;
  std::uint64_t last_picture_us_ = 0;
  std::uint64_t last_change_us_ = 0;
};

}  // namespace zelto::media
