#pragma once

#include "base/bytes.hpp"
#include "media/bgra_frame.hpp"

namespace zelto::media {

/// The picture as a PNG file. Blocks for a while.
Bytes png_of(const BgraFrame& frame);

}  // namespace zelto::media
