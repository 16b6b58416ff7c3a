#include "media/quantizer_control.hpp"

#include <algorithm>
#include <array>
#include <cmath>

namespace zelto::media {
namespace {

/// How large a keyframe full of text is, beginning with the quantizer of the first try.
constexpr std::array sizes = {1.0,  0.98, 0.95, 0.92, 0.89, 0.86, 0.82, 0.77, 0.73,
                              0.68, 0.62, 0.56, 0.50, 0.44, 0.38, 0.31, 0.25, 0.21};

}  // namespace

int QuantizerControl::for_smaller_keyframe(int quantizer, std::size_t bytes, std::size_t most_bytes) {
  if (bytes <= most_bytes) return quantizer;
  const double wanted = sizes.at(static_cast<std::size_t>(quantizer - for_keyframe)) * static_cast<double>(most_bytes) /
                        static_cast<double>(bytes);
  const auto* const fitting = std::ranges::find_if(sizes, [&](double size) { return size <= wanted; });
  return std::min(for_keyframe + static_cast<int>(fitting - sizes.begin()), coarsest);
}

void QuantizerControl::on_keyframe(std::uint64_t time_us, int quantizer) {
  quantizer_ = quantizer;
  bytes_lately_ = last_bytes_ = 0;
  last_picture_us_ = last_change_us_ = time_us;
}

int QuantizerControl::for_picture(std::uint64_t time_us, std::uint32_t bit_rate) {
  const double seconds = static_cast<double>(time_us - last_picture_us_) / 1e6;
  last_picture_us_ = time_us;
  bytes_lately_ *= std::exp(-seconds);
  const double share = 8 * bytes_lately_ / bit_rate;
  const std::uint64_t since_change = time_us - last_change_us_;
  const int before = quantizer_;
  if (quantizer_ > coarsest_lasting) {
    // Up to this step the encoder leaves alone what does not change.
    constexpr int small_step = 5;
    if (since_change >= 700'000) quantizer_ = std::max(quantizer_ - small_step, coarsest_lasting);
  } else if (share > 1.2 && since_change >= 50'000) {
    quantizer_ = std::min(quantizer_ + 1, coarsest_lasting);
  } else if (share < 0.8 && since_change >= 200'000) {
    quantizer_ = std::max(quantizer_ - (share < 0.5 ? 2 : 1), finest);
  }
  if (quantizer_ != before) last_change_us_ = time_us;
  return quantizer_;
}

int QuantizerControl::for_sharp_keyframe(std::uint32_t bit_rate, std::uint64_t pixels) {
  constexpr double enough = 3;  // bits a second for each pixel
  const double finer = 6 * std::log2(bit_rate / (enough * static_cast<double>(pixels)));
  return std::clamp(for_keyframe - static_cast<int>(std::lround(finer)), sharp, for_keyframe);
}

/// What the line needs longer for than usual, the next pictures have to save.
void QuantizerControl::on_sharp_keyframe(std::uint64_t time_us, int quantizer, std::size_t bytes,
                                         std::uint32_t bit_rate) {
  constexpr double usual = 0.17;  // seconds
  on_keyframe(time_us, quantizer);
  bytes_lately_ = std::max(0.0, static_cast<double>(bytes) - usual * bit_rate / 8);
}

int QuantizerControl::for_sharp_picture(std::uint64_t time_us, std::uint32_t bit_rate) {
  constexpr double memory = 0.1, shortest = 1.0 / 60;  // seconds
  const double seconds = static_cast<double>(time_us - last_picture_us_) / 1e6;
  last_picture_us_ = time_us;
  const double before = bytes_lately_;
  bytes_lately_ *= std::exp(-seconds / memory);
  const double share = 8 * (before + bytes_lately_) / 2 / (memory * bit_rate);
  const double share_of_last = 8 * last_bytes_ / (std::max(seconds, shortest) * bit_rate);
  const bool follows_keyframe = last_bytes_ == 0;
  if (follows_keyframe) {
    if (share < 0.5) quantizer_ -= 8;
  } else if (share_of_last > 2) {
    quantizer_ += static_cast<int>(std::lround(3 * std::log2(share_of_last)));
  } else if (share > 0.95) {
    ++quantizer_;
  } else if (share < 0.8) {
    quantizer_ -= share < 0.5 ? 2 : 1;
  }
  quantizer_ = std::clamp(quantizer_, sharp, coarsest_lasting);
  return quantizer_;
}

}  // namespace zelto::media
