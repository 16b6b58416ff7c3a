#pragma once

#include <string>
#include <utility>

#include "async/blocking.hpp"
#include "platform/log.hpp"

namespace zelto::peer {

/// Writes an event to the log without waiting for the disk.
inline void log_beside(const char* category, std::string line) {
  async::run_blocking([category, line = std::move(line)] { platform::append_log_line(category, line); });
}

}  // namespace zelto::peer
