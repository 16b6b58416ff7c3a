#pragma once

#include <fmt/format.h>

#include "base/error.hpp"
#include "platform/files.hpp"

namespace zelto::features {

/// Lets the person read what the computer says about a file.
inline EngineError storage_failure(const platform::FileError& error) {
  return EngineError(fmt::format("Local file storage failed: {}", error.code().message()));
}

}  // namespace zelto::features
