#pragma once

#include "media/bgra_frame.hpp"
#include "screen_link/link.hpp"

namespace zelto::screen_link {

/// How much a picture that the viewer saw, shown in the screen's own size, looks like the screen, in decibels. Small
/// text can be read well from 36 on.
double likeness(const Sample& seen, const media::BgraFrame& screen);

}  // namespace zelto::screen_link
