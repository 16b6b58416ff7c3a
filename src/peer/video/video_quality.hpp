#pragma once

#include <cstdint>

#include "base/clock.hpp"

namespace zelto::peer {

struct VideoSize {
  std::uint64_t width = 0;
  std::uint64_t height = 0;
  auto operator<=>(const VideoSize&) const = default;
};

/// The size for pictures of a display when both sides can do with `most`: the same shape, as large as that allows.
VideoSize size_within(VideoSize display, VideoSize most);

/// What the viewer wants of the video.
enum class VideoMode : std::uint8_t { automatic, speed, quality };

/// What pictures of this size need at most. Rates are in bits a second.
std::uint32_t highest_bit_rate(VideoSize size);

/// The nearest of the bit rates in use, none above it.
std::uint32_t bitrate_ladder_step(double rate, std::uint32_t most);

/// The size for pictures of a screen, by what the path carries in bytes a second. A size in use is given up only when
/// another one is clearly better.
VideoSize choose_encode_size(VideoSize native, VideoSize current, double rate, Duration round_trip);

/// What a session's path carries.
struct PathState {
  double rate = 0;  // bytes a second
  Duration round_trip{};
  bool is_full = false;  // it cannot keep up
};

/// Decides how large and how good the pictures of a session are.
class VideoQuality {
public:
  VideoQuality(Instant now, VideoSize native, bool relay_only);

  VideoSize size() const { return size_; }
  std::uint32_t bit_rate() const { return bit_rate_; }
  /// Whether the encoder should take its time to make text small, so that a slow path carries the screen's own size.
  bool saves_bits() const { return saves_bits_; }

  /// Looks at what the path carries. True when the pictures are to be others now. The bit rate falls at once and rises
  /// every second; what costs a key frame changes every few seconds, or when the viewer has changed its mind.
  bool step(Instant now, VideoMode mode, const PathState& path, bool encoder_can_save_bits = false);

  /// Goes on with a screen of another size.
  void change_screen(VideoSize native, const PathState& path);

private:
  VideoSize choose_size(VideoSize current, const PathState& path) const;
  bool is_fast(const PathState& path) const;

  VideoSize native_;
  VideoSize size_;
  std::uint32_t bit_rate_;
  bool saves_bits_ = true;  // until the path shows itself
  VideoMode mode_ = VideoMode::automatic;
  Instant saving_since_;
  bool has_begun_ = false;
  Duration saving_time_ = std::chrono::seconds(30);  // at least; longer for a path that became full again
  Instant last_step_;                                // that might have cost a key frame
  Instant last_rise_;                                // of the bit rate
};

}  // namespace zelto::peer
