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

/// The nearest of the bit rates in use, none above it. Rates are in bits a second.
std::uint32_t bitrate_ladder_step(double rate, std::uint32_t most);

/// The size for pictures of a screen, by what the path carries in bytes a second. A size in use is given up only when
/// another one is clearly better.
VideoSize choose_encode_size(VideoSize native, VideoSize current, double rate, Duration round_trip);

/// Decides how large and how good the pictures of a session are.
class VideoQuality {
public:
  VideoQuality(Instant now, VideoSize native, bool relay_only);

  VideoSize size() const { return size_; }
  std::uint32_t bit_rate() const { return bit_rate_; }

  /// Looks at what the path carries, every few seconds or when the viewer has changed its mind. True when the size or
  /// the bit rate is another one now.
  bool step(Instant now, VideoMode mode, double path_rate, Duration round_trip);

  /// Goes on with a screen of another size.
  void change_screen(VideoSize native, double path_rate, Duration round_trip);

private:
  VideoSize choose_size(VideoSize current, double path_rate, Duration round_trip) const;

  VideoSize native_;
  VideoSize size_;
  std::uint32_t bit_rate_;
  VideoMode mode_ = VideoMode::automatic;
  Instant last_step_;
};

}  // namespace zelto::peer
