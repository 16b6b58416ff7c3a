#pragma once

#include "base/secret.hpp"
#include "media/bgra_frame.hpp"

namespace zelto::media {

/// The picture as a PNG file. Blocks for a while.
SecretBytes png_of(const BgraFrame& frame);

}  // namespace zelto::media
