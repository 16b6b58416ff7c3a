/*
 * Draws a moment into a strip of 32 black and white squares, and reads such a strip back from a
 * picture to tell how old it is. The low 24 bits count ticks of 100 µs, the upper 8 check them.
 * Both directions share this layout, so they have to change together.
 */
#include "screen_link/time_mark.hpp"

#include <chrono>

namespace zelto::screen_link {
namespace {

constexpr std::size_t square = 16;
constexpr int time_bits = 24;
using Tick = std::chrono::duration<std::int64_t, std::ratio<1, 10'000>>;

std::uint32_t ticks_at(Instant time) {
  // Wraps after 2^24 ticks, about 28 minutes, so only shorter ages can be told.
  return std::chrono::duration_cast<Tick>(time.time_since_epoch()).count() & ((1 << time_bits) - 1);
}

/// Tells a damaged mark from a good one.
std::uint32_t check_bits(std::uint32_t ticks) {
  return (ticks * 2654435761u) >> 24;
}

}  // namespace

Bytes draw_time_mark(Instant time) {
  const std::uint32_t ticks = ticks_at(time);
  const std::uint32_t bits = ticks | check_bits(ticks) << time_bits;
  Bytes pixels(4 * time_mark_area.width * time_mark_area.height);
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    const std::size_t column = i / 4 % time_mark_area.width;
    pixels[i] = (bits >> (column / square) & 1) != 0 ? 255 : 0;
  }
  return pixels;
}

std::optional<Duration> age_of_time_mark(const media::BgraFrame& picture, Instant now) {
  if (picture.width < marked_screen_width / 4) return std::nullopt;
  // Scales lengths on the screen down: in a picture 960 wide, the centre of square 1 moves from 24
  // to 12.
  const auto in_picture = [&](std::size_t length) { return length * picture.width / marked_screen_width; };
  std::uint32_t bits = 0;
  for (std::size_t i = 0; i < 32; ++i) {
    const std::size_t row = in_picture(square / 2), column = in_picture(square * i + square / 2);
    const std::uint8_t* const pixel = &picture.pixels[row * picture.stride + 4 * column];
    if (pixel[1] >= 128) bits |= 1u << i;
  }
  const std::uint32_t ticks = bits & ((1 << time_bits) - 1);
  if (check_bits(ticks) != bits >> time_bits) return std::nullopt;
  // The mask undoes a wrap between drawing and reading: now 5 and mark 16777210 give 11 ticks, 1.1
  // ms.
  return Tick((ticks_at(now) - ticks) & ((1 << time_bits) - 1));
}

}  // namespace zelto::screen_link
