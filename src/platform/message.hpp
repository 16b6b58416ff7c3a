#pragma once

#include <cstdio>
#include <string_view>

namespace zelto::platform {

/// Writes a line to standard output or standard error, at once. Nobody may read it, the disk may be full: that fails
/// nothing, and never ends the application.
void write_message(std::FILE* stream, std::string_view line) noexcept;

}  // namespace zelto::platform
