#pragma once

#include <chrono>
#include <optional>

#include "base/clock.hpp"
#include "media/bgra_frame.hpp"
#include "platform/displays.hpp"

namespace zelto::screen_link {

/// Where the time stands on the screen, as a row of black and white squares that survive any encoder.
constexpr platform::Rectangle time_mark_area{0, 0, 32 * 16, 16};

/// The pictures of slow lines are smaller than the screen.
constexpr std::size_t marked_screen_width = 1920;

/// How exactly it tells the time.
constexpr Duration time_mark_unit = std::chrono::microseconds(100);

/// The mark's pixels, in packed rows.
Bytes draw_time_mark(Instant time);

/// How long ago the mark on a picture was drawn, by any process of this computer. Nothing when it cannot be read.
std::optional<Duration> age_of_time_mark(const media::BgraFrame& picture, Instant now);

}  // namespace zelto::screen_link
