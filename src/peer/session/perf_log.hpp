#pragma once

#include <string>

namespace zelto::peer {

/// Adds a line of figures to the small file that diagnostics look at. Nobody waits for the disk, and nobody is told
/// when it refuses.
void append_perf_log(std::string line);

}  // namespace zelto::peer
