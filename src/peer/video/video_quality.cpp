#include "peer/video/video_quality.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

constexpr VideoSize middle{1280, 720}, small{960, 540};

std::uint32_t most_for(VideoSize size) {
  if (size.width <= 1280 && size.height <= 720) return 4'000'000;
  if (size.width <= 1920 && size.height <= 1080) return 12'000'000;
  return 20'000'000;
}

std::uint64_t even_side(double length) {
  return std::max<std::uint64_t>(static_cast<std::uint64_t>(std::lround(length)) & ~std::uint64_t{1}, 16);
}

/// The same shape, upright or not, within the other one.
VideoSize reduced_to(VideoSize size, VideoSize most) {
  const auto [shorter, longer] = std::minmax(size.width, size.height);
  if (longer <= most.width && shorter <= most.height) return size;
  const double factor = std::min(static_cast<double>(most.width) / static_cast<double>(longer),
                                 static_cast<double>(most.height) / static_cast<double>(shorter));
  return {even_side(factor * static_cast<double>(size.width)), even_side(factor * static_cast<double>(size.height))};
}

std::uint32_t first_bit_rate(VideoSize size, bool relay_only) {
  constexpr std::uint32_t careful = 2'400'000, direct = 4'000'000;
  if (!relay_only && size.width > 1280) return direct;
  return bitrate_ladder_step(careful, most_for(size));
}

}  // namespace

VideoSize size_within(VideoSize display, VideoSize most) {
  const double factor = std::min({static_cast<double>(most.width) / static_cast<double>(display.width),
                                  static_cast<double>(most.height) / static_cast<double>(display.height), 1.0});
  const auto side = [&](std::uint64_t length) {
    constexpr double rounding_error = 1e-6;
    return even_side(std::floor(factor * static_cast<double>(length) + rounding_error));
  };
  return {side(display.width), side(display.height)};
}

std::uint32_t bitrate_ladder_step(double rate, std::uint32_t most) {
  constexpr std::uint32_t least = 300'000;
  constexpr std::array steps = {180'000u,   260'000u,   380'000u,   550'000u,   800'000u,    1'200'000u,  1'800'000u,
                                2'700'000u, 4'000'000u, 6'000'000u, 9'000'000u, 12'000'000u, 16'000'000u, 20'000'000u};
  if (rate >= most) return most;
  const auto* const above = std::ranges::upper_bound(steps, rate);
  return above == steps.begin() ? least : std::max(least, *std::prev(above));
}

VideoSize choose_encode_size(VideoSize native, VideoSize current, double rate, Duration round_trip) {
  const VideoSize mid = reduced_to(native, middle), low = reduced_to(native, small);
  if (rate < 85'000) return low;
  if (current == low) return rate < 110'000 ? current : mid;
  const bool is_near = round_trip < 120ms;
  if (current == native) return rate < (is_near ? 350'000 : 450'000) ? mid : native;
  return rate >= (is_near ? 550'000 : 700'000) ? native : current;
}

VideoQuality::VideoQuality(Instant now, VideoSize native, bool relay_only)
    : native_(native), size_(native), bit_rate_(first_bit_rate(native, relay_only)), last_step_(now) {}

bool VideoQuality::step(Instant now, VideoMode mode, double path_rate, Duration round_trip) {
  const bool has_new_mode = std::exchange(mode_, mode) != mode;
  if (!has_new_mode && now - last_step_ < 4s) return false;
  last_step_ = now;

  const VideoSize size = choose_size(size_, path_rate, round_trip);
  if (mode == VideoMode::quality) path_rate *= 1.35;
  if (mode == VideoMode::speed) path_rate *= 0.75;

  // Less at once, more in small steps: each change costs a key frame.
  std::uint32_t bit_rate = bitrate_ladder_step(path_rate * 8 * 0.6, most_for(size));
  if (!has_new_mode && bit_rate >= bit_rate_ / 3 * 2) {
    bit_rate = bit_rate < 1.4 * bit_rate_ ? bit_rate_ : std::min(bit_rate, bit_rate_ / 2 * 3);
  }
  const bool has_changed = size != size_ || bit_rate != bit_rate_;
  size_ = size;
  bit_rate_ = bit_rate;
  return has_changed;
}

void VideoQuality::change_screen(VideoSize native, double path_rate, Duration round_trip) {
  native_ = native;
  size_ = choose_size(native, path_rate, round_trip);
  bit_rate_ = std::min(bit_rate_, most_for(size_));
}

VideoSize VideoQuality::choose_size(VideoSize current, double path_rate, Duration round_trip) const {
  if (mode_ == VideoMode::quality) return native_;
  if (mode_ == VideoMode::automatic) return choose_encode_size(native_, current, path_rate, round_trip);
  const VideoSize reduced = reduced_to(native_, middle);
  return choose_encode_size(reduced, std::min(current, reduced), path_rate, round_trip);
}

}  // namespace zelto::peer
