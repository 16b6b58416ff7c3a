#pragma once

#include <cstddef>
#include <limits>

#include "base/bytes.hpp"
#include "media/bgra_frame.hpp"

namespace zelto::screen_link {

/// The upper rows of a picture, or all of it, out of the record that an application gets.
media::BgraFrame frame_of(BytesView record, std::size_t most_rows = std::numeric_limits<std::size_t>::max());

}  // namespace zelto::screen_link
