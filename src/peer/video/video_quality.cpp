/*
 * Picks picture size, bit rate and whether the encoder saves bits, from the measured path and the
 * viewer's mode. Each step first settles saving, then the size, which depends on it, and then the
 * bit rate, which the size caps. Size and saving change only every four seconds, on a new mode or
 * when saving starts, while the bit rate is looked at in each step. The thresholds for going up
 * lie above those for going down, so that a rate near one of them does not make the size flip back
 * and forth.
 */
#include "peer/video/video_quality.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>
#include <utility>

namespace zelto::peer {
namespace {

using namespace std::chrono_literals;

/// How long the first picture takes on a quick path, there and the word of it back.
constexpr Duration quick_first_picture = 80ms;

constexpr VideoSize middle{1280, 720}, small{960, 540};

std::uint64_t even_side(double length) {
  // Rounds to the nearest whole number, then down to an even one, and never below 16: 541 becomes
  // 540.
  return std::max<std::uint64_t>(static_cast<std::uint64_t>(std::lround(length)) & ~std::uint64_t{1}, 16);
}

/// The same shape, upright or not, within the other one.
VideoSize reduced_to(VideoSize size, VideoSize most) {
  // The bounds apply to the longer and the shorter side, so an upright 1080x1920 becomes 720x1280
  // within 1280x720.
  const auto [shorter, longer] = std::minmax(size.width, size.height);
  if (longer <= most.width && shorter <= most.height) return size;
  const double factor = std::min(static_cast<double>(most.width) / static_cast<double>(longer),
                                 static_cast<double>(most.height) / static_cast<double>(shorter));
  return {even_side(factor * static_cast<double>(size.width)), even_side(factor * static_cast<double>(size.height))};
}

std::uint32_t first_bit_rate(VideoSize size, bool relay_only) {
  constexpr std::uint32_t careful = 2'400'000, direct = 4'000'000;
  // All others begin at 1'800'000, the step below 2'400'000.
  if (!relay_only && size.width > 1280) return direct;
  return bitrate_ladder_step(careful, highest_bit_rate(size));
}

}  // namespace

VideoSize size_within(VideoSize display, VideoSize most) {
  // Width is held against width here, whichever side is longer, and the 1.0 keeps a small display
  // from being enlarged.
  const double factor = std::min({static_cast<double>(most.width) / static_cast<double>(display.width),
                                  static_cast<double>(most.height) / static_cast<double>(display.height), 1.0});
  const auto side = [&](std::uint64_t length) {
    // Without it, a product of 719.9999999 would be cut to 719 and then to 718 instead of 720.
    constexpr double rounding_error = 1e-6;
    return even_side(std::floor(factor * static_cast<double>(length) + rounding_error));
  };
  return {side(display.width), side(display.height)};
}

std::uint32_t highest_bit_rate(VideoSize size) {
  if (size.width <= 1280 && size.height <= 720) return 4'000'000;
  if (size.width <= 1920 && size.height <= 1080) return 12'000'000;
  return 20'000'000;
}

std::uint32_t bitrate_ladder_step(double rate, std::uint32_t most) {
  constexpr std::uint32_t least = 300'000;
  constexpr std::array steps = {180'000u,   260'000u,   380'000u,   550'000u,   800'000u,    1'200'000u,  1'800'000u,
                                2'700'000u, 4'000'000u, 6'000'000u, 9'000'000u, 12'000'000u, 16'000'000u, 20'000'000u};
  if (rate >= most) return most;
  const auto* const above = std::ranges::upper_bound(steps, rate);
  // The step before the first one above the rate is taken: 1'000'000 gives 800'000, and 200'000
  // gives the floor of 300'000.
  return above == steps.begin() ? least : std::max(least, *std::prev(above));
}

VideoSize choose_encode_size(VideoSize native, VideoSize current, double rate, Duration round_trip) {
  const VideoSize mid = reduced_to(native, middle), low = reduced_to(native, small);
  if (rate < 85'000) return low;
  // The smallest size is entered below 85'000 but left only from 110'000 on. On a near path the
  // native size is likewise given up below 350'000 and taken again from 550'000 on.
  if (current == low) return rate < 110'000 ? current : mid;
  const bool is_near = round_trip < 120ms;
  if (current == native) return rate < (is_near ? 350'000 : 450'000) ? mid : native;
  return rate >= (is_near ? 550'000 : 700'000) ? native : current;
}

VideoQuality::VideoQuality(Instant now, VideoSize native, bool relay_only)
    : native_(native), size_(native), bit_rate_(first_bit_rate(native, relay_only)), last_step_(now), last_rise_(now) {}

bool VideoQuality::step(Instant now, VideoMode mode, const PathState& path, bool encoder_can_save_bits) {
  const auto before = std::tuple(size_, bit_rate_, saves_bits_);
  const bool has_new_mode = std::exchange(mode_, mode) != mode;
  const bool is_first = !std::exchange(has_begun_, true);
  // The first step replaces the initial guess. A path that is full already then counts as saving,
  // so the first saving time stays at 30 seconds.
  if (is_first) saves_bits_ = encoder_can_save_bits && (path.is_full || path.round_trip > quick_first_picture);
  // A full path cannot wait, and text becomes so much smaller that it is worth its key frame.
  const bool starts_saving = !saves_bits_ && encoder_can_save_bits && path.is_full && !is_fast(path);
  // Each new start doubles the time, 60 seconds, then 120, up to ten minutes, so that a path that
  // keeps filling up does not switch often.
  if (starts_saving) saving_time_ = std::min<Duration>(2 * saving_time_, 10min);
  if (is_first || starts_saving) saving_since_ = now;
  if (has_new_mode || starts_saving || now - last_step_ >= 4s) {
    last_step_ = now;
    const bool may_stop = !encoder_can_save_bits || (is_fast(path) && now - saving_since_ >= saving_time_);
    saves_bits_ = starts_saving || (saves_bits_ && !may_stop);
    size_ = choose_size(size_, path);
  }

  const double factor = mode == VideoMode::quality ? 1.35 : mode == VideoMode::speed ? 0.75 : 1;
  // Bytes become bits, and 0.6 of them go to the video: 500'000 bytes a second give 2'400'000, so
  // the step 1'800'000 in automatic mode. The size must be settled before, as it sets the cap.
  const std::uint32_t bit_rate = bitrate_ladder_step(factor * path.rate * 8 * 0.6, highest_bit_rate(size_));
  // A fall to exactly two thirds is ignored, so 2'700'000 stays when the ladder says 1'800'000.
  if (has_new_mode || bit_rate < bit_rate_ / 3 * 2) {
    bit_rate_ = bit_rate;
  } else if (bit_rate >= 1.4 * bit_rate_ && now - last_rise_ >= 500ms) {
    // One rise adds at most half: from 1'800'000 towards 4'000'000 it stops at 2'700'000 first.
    bit_rate_ = std::min(bit_rate, bit_rate_ / 2 * 3);
    last_rise_ = now;
  }
  return before != std::tuple(size_, bit_rate_, saves_bits_);
}

void VideoQuality::change_screen(VideoSize native, const PathState& path) {
  native_ = native;
  // The new screen must be stored before, since choose_size reads it. Passing it as the current
  // size too makes the lower thresholds for keeping it apply.
  size_ = choose_size(native, path);
  bit_rate_ = std::min(bit_rate_, highest_bit_rate(size_));
}

VideoSize VideoQuality::choose_size(VideoSize current, const PathState& path) const {
  if (mode_ == VideoMode::quality) return native_;
  if (mode_ == VideoMode::speed) {
    const VideoSize reduced = reduced_to(native_, middle);
    // With the reduced size in the place of the native one, the middle size is the same, so the
    // choice is between it and the small one. The minimum brings down a larger size left from
    // another mode.
    return choose_encode_size(reduced, std::min(current, reduced), path.rate, path.round_trip);
  }
  // Small text cannot be read in a smaller picture, however good that is.
  const double least = current == native_ ? 80'000 : 110'000;
  // While bits are saved the middle size is skipped: the screen keeps its own size down to 80'000
  // and gets it back at 110'000.
  if (saves_bits_) return path.rate < least ? reduced_to(native_, small) : native_;
  return choose_encode_size(native_, current, path.rate, path.round_trip);
}

/// Whether it carries text that scrolls over the whole screen with ease.
bool VideoQuality::is_fast(const PathState& path) const {
  constexpr double for_full_hd = 1'200'000;  // bytes a second
  // The need grows with the number of pixels: 1280x720 asks for about 533'000 bytes a second.
  return path.rate >= for_full_hd * static_cast<double>(native_.width * native_.height) / (1920 * 1080);
}

}  // namespace zelto::peer
