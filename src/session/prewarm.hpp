#pragma once

#include <cstdlib>
#include <string_view>

namespace zelto::session {

/// Whether connections are prepared before somebody asks for them.
inline bool prewarm_enabled() {
  const char* value = std::getenv("ZELTO_NO_PREWARM");
  return value == nullptr || value != std::string_view("1");
}

}  // namespace zelto::session
