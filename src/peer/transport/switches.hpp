#pragma once

#include <cstdlib>
#include <string_view>

namespace zelto::peer {

/// Whether the environment asks for something that is not usual: the variable is exactly "1".
inline bool is_switched_on(const char* variable) {
  const char* const value = std::getenv(variable);
  return value != nullptr && std::string_view(value) == "1";
}

}  // namespace zelto::peer
