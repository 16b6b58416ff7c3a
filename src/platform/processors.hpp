#pragma once

#include <cstddef>

namespace zelto::platform {

/// How many processors the calling thread may use, which can be fewer than the computer has; at least one.
std::size_t available_processors();

}  // namespace zelto::platform
